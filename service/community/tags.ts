import { ok } from '../reply.ts';
import type { Family } from '../service.ts';
import { openTags, type Tag, tagRecord } from './tagRecords.ts';

/** What authors write their works under. */
export const tags: Family = ({ store }, { guests }) => {
  store.migrate('tags', [
    `create table tags (
      id integer primary key autoincrement,
      key text not null unique,
      name text not null,
      is_trending integer not null default 0,
      work_count integer not null default 0,
      view_count integer not null default 0,
      interaction_count integer not null default 0
    );
    create index tags_by_use on tags (is_trending, work_count);`,
  ]);

  guests.get('/community/publish/recommend-tags', (context) => {
    const popular = store.all<Tag>(
      `select * from tags where ${openTags} order by is_trending desc, work_count desc limit 10`,
    );
    return ok(context, { tags: popular.map(tagRecord) });
  });
};
