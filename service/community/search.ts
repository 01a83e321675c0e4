import * as v from 'valibot';
import { doSome } from '../every.ts';
import { readPage, type Page } from '../paging.ts';
import { badRequest, ok, queryOf } from '../reply.ts';
import { searchMatch } from '../searchTokens.ts';
import type { Family } from '../service.ts';
import type { Store } from '../store.ts';
import { hiddenPeople, peopleOf } from './personRecords.ts';
import { rolesOf, visibleRoles } from './roleRecords.ts';
import { openTags, type Tag, tagKey, tagRecord } from './tagRecords.ts';
import { visibleWorks, workBytes, worksOf } from './workRecords.ts';

/** Something searchable. The full-text table has the same name, plus "_search". */
interface Kind {
  readonly table: string;
  /** Matches in earlier columns come first. */
  readonly columns: readonly string[];
  /** The columns as the app names them. */
  readonly fields: readonly string[];
  /** Sorts the matches within a column. */
  readonly order: string;
  /** SQL condition for what the viewer, ?1, may find. */
  readonly visible: string;
  /** See `readPage`. */
  readonly bytes?: string;
}

const kinds = {
  content: {
    table: 'works',
    columns: ['title', 'tags', 'content', 'author'],
    fields: ['title', 'tags', 'content', 'author'],
    order: 'heat',
    visible: `is_open = 1 and ${visibleWorks}`,
    bytes: workBytes,
  },
  user: {
    table: 'users',
    columns: ['nickname', 'zenva_id', 'bio'],
    fields: ['nickname', 'zenvaId', 'bio'],
    order: 'follower_count',
    visible: `status <> 'DELETED' and users.id not in ${hiddenPeople}`,
  },
  role: {
    table: 'roles',
    columns: ['name', 'one_liner', 'description'],
    fields: ['name', 'oneLiner', 'description'],
    order: 'like_count',
    visible: `privacy = 'public' and ${visibleRoles}`,
  },
  tag: { table: 'tags', columns: ['name'], fields: ['name'], order: 'author_count', visible: openTags },
} as const satisfies Readonly<Record<string, Kind>>;

/**
 * A position in the results: the column, the start of its current portion, and the sort keys within that. Portions go
 * by row id, from the newest.
 */
interface Place extends Readonly<Record<string, number>> {
  readonly column: number;
  readonly below: number;
  readonly rank: number;
  readonly id: number;
}

const start: Place = {
  column: 0,
  below: Number.MAX_SAFE_INTEGER,
  rank: Number.MAX_SAFE_INTEGER,
  id: Number.MAX_SAFE_INTEGER,
};

/** Sorting only this many matches at a time keeps searches for a very common character fast. */
const portionSize = 1000;

const query = v.object({
  type: v.picklist(['content', 'user', 'role', 'tag']),
  keyword: v.pipe(v.string(), v.maxLength(200)),
  sort: v.optional(v.picklist(['hot', 'latest']), 'hot'),
});

/** Full-text search for works, people, roles and tags. */
export const search: Family = (service, { guests }) => {
  const { store, sessions, every } = service;
  store.migrate('search');
  every(200, () => doSome(() => indexNextWork(store)));
  // Together, since most of the work is done when a transaction ends.
  every(200, () => store.transaction(() => doSome(() => indexNextTag(store))));

  /** A full-text query for matches in this column, but not in earlier ones. */
  const matchIn = ({ columns }: Kind, column: number, match: string) => {
    const here = `{${columns.slice(0, column + 1).join(' ')}}: (${match})`;
    return column === 0 ? here : `${here} NOT {${columns.slice(0, column).join(' ')}}: (${match})`;
  };

  const find = (kind: Kind, match: string, viewerId: number | null, after: Place, limit: number) => {
    const { table, columns, order, visible, bytes = '0 as bytes' } = kind;
    if (!columns[after.column]) throw badRequest();
    const found: Place[] = [];
    for (let place = after; place.column < columns.length;) {
      const matches = `select rowid from ${table}_search where ${table}_search match ?2 and rowid < ?3
        order by rowid desc limit ${portionSize}`;
      const words = matchIn(kind, place.column, match);
      found.push(
        ...store.all<Place>(
          `select ?4 as column, ?3 as below, ${order} as rank, id, ${bytes}
           from (${matches}) found cross join ${table} on id = found.rowid
           where (${order}, id) < (?5, ?6) and ${visible} order by ${order} desc, id desc limit ?7`,
          viewerId,
          words,
          place.below,
          place.column,
          place.rank,
          place.id,
          limit - found.length,
        ),
      );
      if (found.length === limit) break;
      const { count, lowest } = store.get<{ readonly count: number; readonly lowest: number }>(
        `select count(*) as count, min(rowid) as lowest from (${matches})`,
        viewerId,
        words,
        place.below,
      )!;
      place =
        count < portionSize
          ? { ...start, column: place.column + 1 }
          : { ...start, column: place.column, below: lowest };
    }
    return found;
  };

  const findLatest = (match: string, viewerId: number | null, after: Place, limit: number) =>
    store.all<Place>(
      `select 0 as column, 0 as below, 0 as rank, works.id, ${workBytes}
       from works_search join works on works.id = works_search.rowid
       where works_search match ?2 and works_search.rowid < ?3 and ${kinds.content.visible}
       order by works_search.rowid desc limit ?4`,
      viewerId,
      match,
      after.id,
      limit,
    );

  const nothing: Page<Place> = { items: [], hasMore: false, nextCursor: 0, nextCursorToken: '' };

  guests.get('/community/search', (context) => {
    const viewerId = sessions.viewerId(context);
    const { type, keyword, sort } = queryOf(context, query);
    const match = searchMatch(keyword);
    const page =
      match === undefined
        ? nothing
        : readPage(context, start, (after, limit) =>
            type === 'content' && sort === 'latest'
              ? findLatest(match, viewerId ?? null, after, limit)
              : find(kinds[type], match, viewerId ?? null, after, limit),
          );
    const ids = page.items.map((place) => place.id);
    const matchedFields = page.items.map((place) => kinds[type].fields[place.column]);
    const answer = {
      hasMore: page.hasMore,
      nextCursorToken: page.nextCursorToken,
      blocked: false,
      matchedFields,
    };
    if (type === 'content')
      return ok(context, { ...answer, contents: worksOf(service, context, viewerId, ids) });
    if (type === 'role') return ok(context, { ...answer, roles: rolesOf(service, context, viewerId, ids) });
    if (type === 'tag') return ok(context, { tags: tagsOf(keyword, ids) });
    const users = peopleOf(service, context, viewerId, ids);
    return ok(context, {
      ...answer,
      users: users.map((user, index) => ({ ...user, matchedField: matchedFields[index] })),
    });
  });

  /** A tag with exactly this name comes first. */
  const tagsOf = (keyword: string, ids: readonly number[]) => {
    const found = store.all<Tag>(
      `select tags.* from tags left join json_each(?2) page on page.value = tags.id
       where tags.key = ?1 and ${openTags} or page.value is not null order by tags.key = ?1 desc, page.key`,
      tagKey(keyword),
      JSON.stringify(ids),
    );
    return found.map(tagRecord);
  };
};

/** Indexes a waiting work. A long text takes 50 ms. */
function indexNextWork(store: Store): boolean {
  // The newest first: somebody with thousands of works may have changed their name.
  const next = store.get<{ readonly work_id: number }>(
    'select work_id from works_to_index order by work_id desc limit 1',
  );
  if (!next) return false;
  store.transaction(() => {
    store.run('delete from works_search where rowid = ?', next.work_id);
    store.run(
      `insert into works_search (rowid, title, tags, content, author)
       select id, search_tokens(title),
         search_tokens((select group_concat(name, char(10)) from work_tags join tags on tags.id = tag_id
           where work_id = works.id)),
         search_tokens(intro || char(10) || coalesce((select group_concat(value ->> 'text', char(10))
           from json_each(iif(json_valid(blocks), blocks, '[]')) where value ->> 'type' = 1), '')),
         search_tokens((select nickname from users where id = user_id))
       from works where id = ? and is_open = 1`,
      next.work_id,
    );
    store.run('delete from works_to_index where work_id = ?', next.work_id);
  });
  return true;
}

/** Indexes a waiting tag, unless it is hidden. Deletes it if nothing uses it any more. */
function indexNextTag(store: Store): boolean {
  // The newest first: somebody may have published thousands.
  const next = store.get<{ readonly tag_id: number }>(
    'select tag_id from tags_to_index order by tag_id desc limit 1',
  );
  if (!next) return false;
  store.run('delete from tags_search where rowid = ?', next.tag_id);
  store.run(
    `delete from tags
     where id = ? and is_trending = 0 and not exists (select 1 from work_tags where tag_id = tags.id)`,
    next.tag_id,
  );
  store.run(
    `insert into tags_search (rowid, name) select id, search_tokens(name) from tags where id = ? and ${openTags}`,
    next.tag_id,
  );
  store.run('delete from tags_to_index where tag_id = ?', next.tag_id);
  return true;
}
