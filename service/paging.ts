import type { Context } from 'hono';
import * as v from 'valibot';
import { badRequest, queryInteger, queryOf } from './reply.ts';
import type { Store, Value } from './store.ts';

const maxPageSize = 50;
const maxPageBytes = 500_000;

const query = v.object({
  limit: v.optional(v.pipe(v.string(), v.toNumber(), v.integer(), v.minValue(1)), '20'),
  cursor: v.optional(queryInteger),
  cursorToken: v.optional(v.string()),
});

export interface Page<Item> {
  readonly items: readonly Item[];
  readonly hasMore: boolean;
  /** 0 after the last page. */
  readonly nextCursor: number;
  /** Used instead when a position in the list takes several numbers. Empty after the last page. */
  readonly nextCursorToken?: string;
}

/**
 * Reads the page of a list that the request asks for. A position in the list is given by the columns that it is
 * sorted by, the last of which must be unique. `start` is the position before the first row:
 *
 *   const page = readPage(context, { likes: Infinity, id: Infinity }, ({ likes, id }, limit) =>
 *     store.all<WorkRow>('select * from works where (likes, id) < (?, ?) order by likes desc, id desc limit ?',
 *       likes, id, limit));
 *   return ok(context, { ...page, items: page.items.map(…) });
 *
 * If items can be large, select their approximate size as `bytes`: then a page ends before it gets too long.
 */
export function readPage<
  Place extends Readonly<Record<string, number>>,
  Row extends Place & { readonly bytes?: number },
>(context: Context, start: Place, read: (after: Place, limit: number) => readonly Row[]): Page<Row> {
  const { limit: wanted, cursor, cursorToken } = queryOf(context, query);
  const limit = Math.min(wanted, maxPageSize);
  const columns = Object.keys(start);
  const place = cursorToken ? placeOf(cursorToken) : cursor ? [cursor] : undefined;
  if (place && place.length !== columns.length) throw badRequest();
  const after = place ? (Object.fromEntries(columns.map((name, i) => [name, place[i]])) as Place) : start;

  const rows = read(after, limit + 1);
  let bytes = 0;
  const items = rows.slice(0, limit).filter((row) => {
    const isFull = bytes > maxPageBytes;
    bytes += row.bytes ?? 0;
    return !isFull;
  });
  const hasMore = rows.length > items.length;
  const next = hasMore ? columns.map((name) => items.at(-1)![name]!) : [];
  if (columns.length === 1) return { items, hasMore, nextCursor: next[0] ?? 0 };
  const nextCursorToken = hasMore ? Buffer.from(JSON.stringify(next)).toString('base64url') : '';
  return { items, hasMore, nextCursor: 0, nextCursorToken };
}

/**
 * The same for lists of works, people or roles, which are loaded by their ids. The SQL selects `id` and `place`, a
 * unique number by which it sorts in descending order; for works also `workBytes`. Its parameters: ?1 is the viewer, ?2
 * the place after which the page begins, ?3 the limit; the given values follow.
 */
export function readIds(
  store: Store,
  context: Context,
  viewerId: number | undefined,
  sql: string,
  ...values: readonly Value[]
): Page<number> {
  const page = readPage(context, { place: Infinity }, ({ place }, limit) =>
    store.all<{ readonly id: number; readonly place: number }>(
      sql,
      viewerId ?? null,
      place,
      limit,
      ...values,
    ),
  );
  return { ...page, items: page.items.map((row) => row.id) };
}

function placeOf(token: string): readonly number[] {
  try {
    return v.parse(v.array(v.number()), JSON.parse(Buffer.from(token, 'base64url').toString()));
  } catch {
    throw badRequest();
  }
}
