import * as v from 'valibot';
import { integer } from '../reply.ts';
import type { Store } from '../store.ts';

export interface Tag {
  readonly id: number;
  readonly name: string;
  /** Belongs to a current campaign. Operators set it by hand. */
  readonly is_trending: 0 | 1;
  /** Counts public works only, like all counts of a tag. */
  readonly work_count: number;
}

export const tagRecord = ({ id, name, is_trending: isTrending, work_count: useCount }: Tag) => ({
  id,
  name,
  useCount,
  isTrending: isTrending === 1,
  auditStatus: 1,
});

/** SQL condition for tags that may be shown. Tags that only private works have would reveal something about these. */
export const openTags = '(tags.is_trending = 1 or tags.work_count > 0)';

const maxTags = 100;
const maxNameLength = 60;

const name = v.pipe(v.string(), v.trim(), v.minLength(1));

/** Existing tags come by id and name, since they may have been deleted meanwhile. Older apps send only the id. */
export const tagChoice = v.union([v.object({ id: integer, name: v.optional(name) }), v.object({ name })]);

/**
 * The ids of the tags chosen for a work, in their order. Creates new tags, and ignores ids of others' private ones. The
 * app finds tags in the text, where a whole paragraph may follow a "#": such names are ignored rather than refused.
 */
export function chosenTags(
  store: Store,
  workId: number,
  choices: readonly v.InferOutput<typeof tagChoice>[],
  isPublic: boolean,
): readonly number[] {
  const keys = new Set<string>();
  const ids = choices.slice(0, maxTags).map((choice) => {
    if ('id' in choice) {
      const known = `${openTags} or exists (select 1 from work_tags where work_id = ?2 and tag_id = tags.id)`;
      const tag = store.get<Tag>(`select id from tags where id = ?1 and (${known})`, choice.id, workId);
      if (tag) return tag.id;
    }
    const name = choice.name?.replace(/^#+/, '') ?? '';
    if (name.length > maxNameLength) return undefined;
    const key = tagKey(name);
    if (key === '') return undefined;
    store.run('insert or ignore into tags (key, name) values (?, ?)', key, name);
    // Whoever makes a tag public spells it: another spelling would tell that a private work has it.
    if (isPublic && !keys.has(key)) {
      store.run(`update tags set name = ?2 where key = ?1 and name <> ?2 and not ${openTags}`, key, name);
    }
    keys.add(key);
    return store.get<Tag>('select id from tags where key = ?', key)!.id;
  });
  return [...new Set(ids.filter((id) => id !== undefined))];
}

/** Tags that differ only in case or width are the same. */
export const tagKey = (name: string) => name.normalize('NFKC').trim().toLowerCase();
