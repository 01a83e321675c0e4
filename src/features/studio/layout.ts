import * as v from 'valibot';
import { CanvasStorage, canvasListBox } from '../../canvas/documents/canvasList.ts';
import { formatDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { listOf, requiredInteger, text } from '../../data/schema.ts';
import { showOverlayToast } from '../../ui/notices.tsx';

/*
 * How the person has arranged their canvases. Which canvases there are, only the canvas list says: nothing here
 * changes it.
 */

const itemId = v.pipe(v.union([v.string(), v.number()]), v.transform(String));

const groupSchema = v.object({
  id: itemId,
  name: text,
  memberCanvasIds: listOf(itemId),
  createdAt: text,
});

const layoutSchema = v.object({
  /** The top level, in its order: item keys of canvases and portfolios. */
  rootItemKeys: listOf(itemId),
  portfolios: v.nullish(v.record(v.string(), groupSchema), {}),
  /** In the name of the next portfolio; only ever grows. */
  nextPortfolioNumber: v.nullish(requiredInteger, 1),
});

/** A portfolio. It never stands empty. */
export type CompositionGroup = Readonly<v.InferOutput<typeof groupSchema>>;
export type CompositionLayout = Readonly<v.InferOutput<typeof layoutSchema>>;

export const emptyLayout: CompositionLayout = { rootItemKeys: [], portfolios: {}, nextPortfolioNumber: 1 };

export const studioCanvasItemKey = (canvasId: string) => `canvas:${canvasId}`;
const studioPortfolioItemKey = (portfolioId: string) => `portfolio:${portfolioId}`;

export function parseStudioItemKey(key: string): { readonly kind: string; readonly id: string } {
  const end = key.indexOf(':');
  return { kind: key.slice(0, Math.max(0, end)), id: key.slice(end + 1) };
}

const layoutKey = 'studio_layout';

export const CompositionLayoutStorage = {
  /** With each of these canvases once: those that it doesn't know yet stand in front. */
  loadLayout(canvasIds: readonly string[]): Promise<CompositionLayout> {
    return CompositionLayoutStorage.change((layout) =>
      addMissingCanvasesToRoot(removeDoubles(layout), canvasIds),
    );
  },

  /** Stores what the edit makes of the layout, with no other writer in between. When it fails, all stays as it was. */
  async change(edit: (layout: CompositionLayout) => CompositionLayout): Promise<CompositionLayout> {
    let next = emptyLayout;
    await canvasListBox().updateAll([layoutKey], ([stored]) => {
      const read = v.safeParse(layoutSchema, stored ?? emptyLayout);
      const layout = read.success ? read.output : emptyLayout;
      next = edit(layout);
      if (read.success) return next === layout ? {} : { [layoutKey]: next };
      AppLogger.error('[作品库][CompositionLayoutStorage] 布局已损坏，已另存并重新排列', read.issues);
      showOverlayToast('作品集的排列已损坏，作品都还在');
      return { [layoutKey]: next, [`${layoutKey}_damaged`]: stored };
    });
    return next;
  },
};

/** Tabs of an earlier version could put a canvas into the top level twice. */
export function removeDoubles(layout: CompositionLayout): CompositionLayout {
  const { rootItemKeys, portfolios } = layout;
  const members = Object.values(portfolios).flatMap(({ memberCanvasIds }) => memberCanvasIds);
  const inPortfolios = new Set(members.map(studioCanvasItemKey));
  const once = [...new Set(rootItemKeys)].filter((key) => !inPortfolios.has(key));
  return once.length === rootItemKeys.length ? layout : { ...layout, rootItemKeys: once };
}

export function addMissingCanvasesToRoot(
  layout: CompositionLayout,
  canvasIds: readonly string[],
): CompositionLayout {
  const { rootItemKeys, portfolios } = layout;
  const members = Object.values(portfolios).flatMap(({ memberCanvasIds }) => memberCanvasIds);
  const known = new Set([...rootItemKeys, ...members.map(studioCanvasItemKey)]);
  const missing = [...new Set(canvasIds.map(studioCanvasItemKey))].filter((key) => !known.has(key));
  return missing.length === 0 ? layout : { ...layout, rootItemKeys: [...missing, ...rootItemKeys] };
}

/** A canvas that somebody has been at stands first; one in a portfolio comes first there, and takes it along. */
export function promoteCanvasInLayout(layout: CompositionLayout, canvasId: string): CompositionLayout {
  const { rootItemKeys, portfolios } = layout;
  const group = Object.values(portfolios).find(({ memberCanvasIds }) => memberCanvasIds.includes(canvasId));
  const key = group ? studioPortfolioItemKey(group.id) : studioCanvasItemKey(canvasId);
  const isFirst = rootItemKeys[0] === key && (!group || group.memberCanvasIds[0] === canvasId);
  if (isFirst || !rootItemKeys.includes(key)) return layout;
  const promoted = { ...layout, rootItemKeys: moveBefore(rootItemKeys, key, rootItemKeys[0]) };
  return group ? reorderPortfolioMembers(promoted, group.id, canvasId, group.memberCanvasIds[0]) : promoted;
}

/** Puts an item before another one, or at the end. */
export function reorderRoot(layout: CompositionLayout, key: string, next?: string): CompositionLayout {
  return { ...layout, rootItemKeys: moveBefore(layout.rootItemKeys, key, next) };
}

export function reorderPortfolioMembers(
  layout: CompositionLayout,
  portfolioId: string,
  canvasId: string,
  nextId?: string,
): CompositionLayout {
  const { memberCanvasIds } = portfolioOf(layout, portfolioId);
  return changePortfolio(layout, portfolioId, {
    memberCanvasIds: moveBefore(memberCanvasIds, canvasId, nextId),
  });
}

export function renamePortfolio(
  layout: CompositionLayout,
  portfolioId: string,
  name: string,
): CompositionLayout {
  return changePortfolio(layout, portfolioId, { name });
}

/** Of canvases of the top level; the portfolio takes the place of the first. */
export function createPortfolio(
  layout: CompositionLayout,
  memberCanvasIds: readonly string[],
): CompositionLayout {
  const [place, ...others] = memberCanvasIds.map(studioCanvasItemKey);
  const { rootItemKeys, portfolios, nextPortfolioNumber } = layout;
  if (![place, ...others].every((key) => rootItemKeys.includes(key!))) {
    throw new Error('[作品库][createPortfolio] 画布必须都在顶层 root');
  }
  const id = `portfolio_${CanvasStorage.generateCanvasId()}`;
  const group: CompositionGroup = {
    id,
    name: `作品集${nextPortfolioNumber}`,
    memberCanvasIds,
    createdAt: formatDateTime(new Date()),
  };
  return {
    rootItemKeys: rootItemKeys
      .filter((key) => !others.includes(key))
      .map((key) => (key === place ? studioPortfolioItemKey(id) : key)),
    portfolios: { ...portfolios, [id]: group },
    nextPortfolioNumber: nextPortfolioNumber + 1,
  };
}

/** The canvas leaves the place where it has been. */
export function addCanvasToPortfolio(
  layout: CompositionLayout,
  canvasId: string,
  portfolioId: string,
): CompositionLayout {
  portfolioOf(layout, portfolioId);
  const key = studioCanvasItemKey(canvasId);
  return keepMembers(
    { ...layout, rootItemKeys: layout.rootItemKeys.filter((other) => other !== key) },
    (group) => {
      const others = group.memberCanvasIds.filter((id) => id !== canvasId);
      return group.id === portfolioId ? [...others, canvasId] : others;
    },
  );
}

/** The canvas stands before the portfolio afterwards, or in its place when it was the last one. */
export function removeCanvasFromPortfolio(
  layout: CompositionLayout,
  canvasId: string,
  portfolioId: string,
): CompositionLayout {
  // Another tab has been faster.
  if (!layout.portfolios[portfolioId]?.memberCanvasIds.includes(canvasId)) return layout;
  const place = layout.rootItemKeys.indexOf(studioPortfolioItemKey(portfolioId));
  const rootItemKeys = layout.rootItemKeys.toSpliced(place, 0, studioCanvasItemKey(canvasId));
  return keepMembers({ ...layout, rootItemKeys }, ({ memberCanvasIds }) =>
    memberCanvasIds.filter((id) => id !== canvasId),
  );
}

/** Forgets canvases that are gone. */
export function pruneOrphans(
  layout: CompositionLayout,
  validCanvasIds: ReadonlySet<string>,
): CompositionLayout {
  const rootItemKeys = layout.rootItemKeys.filter((key) => {
    const { kind, id } = parseStudioItemKey(key);
    return kind === 'canvas' ? validCanvasIds.has(id) : kind === 'portfolio';
  });
  return keepMembers({ ...layout, rootItemKeys }, ({ memberCanvasIds }) =>
    memberCanvasIds.filter((id) => validCanvasIds.has(id)),
  );
}

/** Gives every portfolio the members that it keeps. One that is left empty goes away. */
function keepMembers(
  layout: CompositionLayout,
  membersOf: (group: CompositionGroup) => readonly string[],
): CompositionLayout {
  const portfolios = Object.fromEntries(
    Object.entries(layout.portfolios)
      .map(([id, group]) => [id, { ...group, memberCanvasIds: membersOf(group) }] as const)
      .filter(([, { memberCanvasIds }]) => memberCanvasIds.length > 0),
  );
  const rootItemKeys = layout.rootItemKeys.filter((key) => {
    const { kind, id } = parseStudioItemKey(key);
    return kind !== 'portfolio' || portfolios[id] !== undefined;
  });
  return { ...layout, rootItemKeys, portfolios };
}

function portfolioOf(layout: CompositionLayout, id: string): CompositionGroup {
  const group = layout.portfolios[id];
  // Another tab may have emptied it.
  if (!group) throw new Error(`[作品库] 作品集不存在 portfolioId=${id}`);
  return group;
}

function changePortfolio(
  layout: CompositionLayout,
  id: string,
  changes: Partial<CompositionGroup>,
): CompositionLayout {
  const group = portfolioOf(layout, id);
  return { ...layout, portfolios: { ...layout.portfolios, [id]: { ...group, ...changes } } };
}

/** At the end where there is no next one. */
function moveBefore(list: readonly string[], item: string, next: string | undefined): readonly string[] {
  if (item === next || !list.includes(item)) return list;
  const others = list.filter((other) => other !== item);
  const place = next === undefined ? -1 : others.indexOf(next);
  return others.toSpliced(place < 0 ? others.length : place, 0, item);
}
