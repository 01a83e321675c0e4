import { ok } from '../reply.ts';
import type { Family } from '../service.ts';
import { openTags, type Tag, tagRecord } from './tagRecords.ts';

/** Suggests tags to authors. */
export const tags: Family = ({ store }, { guests }) => {
  store.migrate('tags');

  guests.get('/community/publish/recommend-tags', (context) => {
    const popular = store.all<Tag>(
      `select * from tags where ${openTags} order by is_trending desc, author_count desc limit 10`,
    );
    return ok(context, { tags: popular.map(tagRecord) });
  });
};
