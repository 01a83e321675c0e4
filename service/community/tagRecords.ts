import * as v from 'valibot';
import type { Store } from '../store.ts';

export interface Tag {
  readonly id: number;
  readonly name: string;
  /** Belongs to a running activity; whoever runs the service says so. */
  readonly is_trending: 0 | 1;
  /** Of works that everybody may see, like all counts of a tag. */
  readonly work_count: number;
}

/** A tag as works and searches carry it. */
export const tagRecord = ({ id, name, is_trending: isTrending, work_count: useCount }: Tag) => ({
  id,
  name,
  useCount,
  isTrending: isTrending === 1,
  auditStatus: 1,
});

/** For SQL on tags: those that everybody may know of. What only private works stand under is nobody else's business. */
export const openTags = '(tags.is_trending = 1 or tags.work_count > 0)';

/** Of one work. */
const mostTags = 100;
const longestName = 60;

/** An author names tags by their ids, or new ones by their names. */
export const tagChoice = v.union([
  v.object({ id: v.pipe(v.number(), v.safeInteger()) }),
  v.object({ name: v.pipe(v.string(), v.trim(), v.minLength(1)) }),
]);

/**
 * The ids of the tags that an author has named, in their order; those that nobody has used yet are made. Apps take them
 * from the texts, where a whole paragraph may follow a "#": that is no tag, and no reason to refuse the work.
 */
export function chosenTags(
  store: Store,
  choices: readonly v.InferOutput<typeof tagChoice>[],
): readonly number[] {
  const ids = choices.slice(0, mostTags).map((choice) => {
    if ('id' in choice) return store.get<Tag>('select id from tags where id = ?', choice.id)?.id;
    const name = choice.name.replace(/^#+/, '');
    if (name.length > longestName) return undefined;
    const key = tagKey(name);
    if (key === '') return undefined;
    store.run('insert or ignore into tags (key, name) values (?, ?)', key, name);
    return store.get<Tag>('select id from tags where key = ?', key)!.id;
  });
  return [...new Set(ids.filter((id) => id !== undefined))];
}

/** Letter case and width make no other tag. */
export const tagKey = (name: string) => name.normalize('NFKC').trim().toLowerCase();
