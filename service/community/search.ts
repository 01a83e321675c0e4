import type { Context } from 'hono';
import * as v from 'valibot';
import type { Family } from '../api.ts';
import { readPage, type Page } from '../paging.ts';
import { badRequest, ok, queryOf } from '../reply.ts';
import { searchMatch } from '../searchTokens.ts';
import { hiddenPeople } from './blacklist.ts';
import { peopleOf } from './people.ts';
import { currentPeriod, rolesOf, visibleRoles } from './roleRecords.ts';
import { openTags, tagKey, tagRecord, type Tag } from './tags.ts';
import { worksOf } from './workRecords.ts';
import { visibleWorks } from './works.ts';

/** Something that can be searched for: its full-text index has the same name with "_search". */
interface Kind {
  readonly table: string;
  /** What is found in an earlier column stands before what is found in a later one. */
  readonly columns: readonly string[];
  /** The columns as the app names them. */
  readonly fields: readonly string[];
  /** The order among equals. */
  readonly order: string;
  /** Who may find it; ?1 is the viewer. */
  readonly visible: string;
}

const kinds = {
  content: {
    table: 'works',
    columns: ['title', 'tags', 'content'],
    fields: ['title', 'tags', 'content'],
    order: 'heat',
    visible: `is_open = 1 and ${visibleWorks}`,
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
  tag: { table: 'tags', columns: ['name'], fields: ['name'], order: 'work_count', visible: openTags },
} as const satisfies Readonly<Record<string, Kind>>;

/** A place among what is found: the column, where its current portion begins, and the order within that. */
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

/** So many of the newest that match are put in order at a time: a character that stands everywhere costs no more. */
const portion = 1000;

const query = v.object({
  type: v.picklist(['content', 'user', 'role', 'tag']),
  keyword: v.pipe(v.string(), v.maxLength(200)),
  sort: v.optional(v.picklist(['hot', 'latest']), 'hot'),
});

const limitQuery = (wanted: number) =>
  v.optional(v.pipe(v.string(), v.toNumber(), v.integer(), v.minValue(1), v.maxValue(50)), String(wanted));

/** Finds works, people, roles and tags by their words, and offers something to those who look for nothing yet. */
export const search: Family = (service, { guests }) => {
  const { store, sessions } = service;
  store.migrate('search', [tables, anew]);

  /** What matches in the column of this place, and in none before it. */
  const matchIn = ({ columns }: Kind, column: number, match: string) => {
    const here = `{${columns.slice(0, column + 1).join(' ')}}: (${match})`;
    return column === 0 ? here : `${here} NOT {${columns.slice(0, column).join(' ')}}: (${match})`;
  };

  const find = (kind: Kind, match: string, viewerId: number | null, after: Place, limit: number) => {
    const { table, columns, order, visible } = kind;
    if (!columns[after.column]) throw badRequest();
    const found: Place[] = [];
    for (let place = after; place.column < columns.length;) {
      const matches = `select rowid from ${table}_search where ${table}_search match ?2 and rowid < ?3
        order by rowid desc limit ${portion}`;
      const words = matchIn(kind, place.column, match);
      found.push(
        ...store.all<Place>(
          `select ?4 as column, ?3 as below, ${order} as rank, id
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
        count < portion
          ? { ...start, column: place.column + 1 }
          : { ...start, column: place.column, below: lowest };
    }
    return found;
  };

  const findLatest = (match: string, viewerId: number | null, after: Place, limit: number) =>
    store.all<Place>(
      `select 0 as column, 0 as below, 0 as rank, works.id from works_search join works on works.id = works_search.rowid
       where works_search match ?2 and works_search.rowid < ?3 and ${kinds.content.visible}
       order by works_search.rowid desc limit ?4`,
      viewerId,
      match,
      after.id,
      limit,
    );

  const nothing: Page<Place> = { items: [], hasMore: false, nextCursor: 0, nextCursorToken: '' };

  guests
    .get('/community/search', (context) => {
      const viewerId = sessions.visitorId(context);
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
    })
    .get('/community/search/discovery', (context) => {
      const { hotLimit, roleLimit } = queryOf(
        context,
        v.object({ hotLimit: limitQuery(5), roleLimit: limitQuery(5) }),
      );
      const popular = store.all<Tag & { readonly interaction_count: number }>(
        `select * from tags where ${openTags} order by interaction_count desc, id desc limit ?`,
        hotLimit,
      );
      const hotKeywords = popular.map((tag, index) => ({
        keyword: tag.name,
        rank: index + 1,
        hotScore: tag.interaction_count,
        isTrending: tag.is_trending === 1,
      }));
      return ok(context, { hotKeywords, roleItems: rankOf(context, 'week', roleLimit) });
    })
    .get('/community/search/role-rank', (context) => {
      const { period, limit } = queryOf(
        context,
        v.object({
          period: v.optional(v.picklist(['week', 'month', 'total']), 'week'),
          limit: limitQuery(30),
        }),
      );
      const items = rankOf(context, period, limit);
      return ok(context, { items, generatedAt: new Date().toISOString() });
    })
    .get('/community/search/user-recommendations', (context) => {
      const viewerId = sessions.visitorId(context);
      const { limit } = queryOf(context, v.object({ limit: limitQuery(5) }));
      const people = store.all<{ readonly id: number }>(
        `select id from users where status = 'active' and id is not ?1 and id not in ${hiddenPeople}
           and id not in (select followed_id from follows where follower_id = ?1)
         order by follower_count desc limit ?2`,
        viewerId ?? null,
        limit,
      );
      const ids = people.map((person) => person.id);
      return ok(context, { users: peopleOf(service, context, viewerId, ids) });
    });

  /** The tag of exactly this name comes first. */
  const tagsOf = (keyword: string, ids: readonly number[]) => {
    const found = store.all<Tag>(
      `select tags.* from tags left join json_each(?2) page on page.value = tags.id
       where tags.key = ?1 and ${openTags} or page.value is not null order by tags.key = ?1 desc, page.key`,
      tagKey(keyword),
      JSON.stringify(ids),
    );
    return found.map(tagRecord);
  };

  const rankOf = (context: Context, period: 'week' | 'month' | 'total', limit: number) => {
    const viewerId = sessions.visitorId(context);
    const rank = store.all<{ readonly id: number; readonly heat: number }>(
      `select roles.id, heat from role_heat join roles on roles.id = role_id
       where period = ${currentPeriod[period]} and heat > 0 and privacy = 'public' and ${visibleRoles} order by heat desc limit ?2`,
      viewerId ?? null,
      limit,
    );
    const ids = rank.map((role) => role.id);
    const roles = rolesOf(service, context, viewerId, ids);
    return rank.map(({ heat: score }, index) => ({ rank: index + 1, score, role: roles[index] }));
  };
};

/** The index of a table follows it by triggers: its texts, in SQL on the row. */
function indexOf(table: string, texts: Readonly<Record<string, string>>, watched: string): string {
  const columns = Object.keys(texts).join(', ');
  const tokens = (row: string) =>
    Object.values(texts).map((text) => `search_tokens(${text.replaceAll('ROW', row)})`);
  const changes = Object.keys(texts).map((column, index) => `${column} = ${tokens('new')[index]}`);
  return `
    create virtual table ${table}_search using fts5 (${columns},
      tokenize = 'unicode61 remove_diacritics 0', prefix = '1', columnsize = 0);
    insert into ${table}_search (rowid, ${columns}) select id, ${tokens(table).join(', ')} from ${table};
    create trigger ${table}_search_insert after insert on ${table} begin
      insert into ${table}_search (rowid, ${columns}) values (new.id, ${tokens('new').join(', ')});
    end;
    create trigger ${table}_search_update after update of ${watched} on ${table} begin
      update ${table}_search set ${changes.join(', ')} where rowid = new.id;
    end;
    create trigger ${table}_search_delete after delete on ${table} begin
      delete from ${table}_search where rowid = old.id;
    end;`;
}

const tagsOfWork = (work: string) =>
  `(select group_concat(name, ' ') from work_tags join tags on tags.id = tag_id where work_id = ${work})`;

const tables = `
  ${indexOf(
    'works',
    {
      title: 'ROW.title',
      tags: tagsOfWork('ROW.id'),
      content: `ROW.intro || ' ' || coalesce((select group_concat(value ->> 'text', ' ')
        from json_each(ROW.blocks) where value ->> 'type' = 1), '')`,
    },
    'title, intro, blocks',
  )}
  ${['insert', 'delete']
    .map((event) => {
      const row = event === 'insert' ? 'new' : 'old';
      return `create trigger work_tags_search_${event} after ${event} on work_tags begin
        update works_search set tags = search_tokens(${tagsOfWork(`${row}.work_id`)}) where rowid = ${row}.work_id;
      end;`;
    })
    .join('')}
  ${indexOf('users', { nickname: 'ROW.nickname', zenva_id: 'ROW.zenva_id', bio: 'ROW.bio' }, 'nickname, zenva_id, bio')}
  ${indexOf(
    'roles',
    { name: 'ROW.name', one_liner: 'ROW.one_liner', description: 'ROW.description' },
    'name, one_liner, description',
  )}
  ${indexOf('tags', { name: 'ROW.name' }, 'name')}
  create index users_by_followers on users (follower_count);
  create index tags_by_interactions on tags (interaction_count);`;

/** Has the triggers index everything again, by the present `searchTokens`. */
const anew = `
  update works set title = title;
  update users set bio = bio;
  update roles set name = name;
  update tags set name = name;`;
