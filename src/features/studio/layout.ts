import * as v from 'valibot';
import { CanvasStorage, canvasListBox } from '../../canvas/documents/canvasList.ts';
import { formatDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { listOf, requiredInteger, text } from '../../data/schema.ts';
import { showOverlayToast } from '../../ui/notices.tsx';

/*
 * The order of the canvases in the studio, and their portfolios. Which canvases exist is up to the canvas list, which
 * nothing here changes.
 */

const itemId = v.pipe(v.union([v.string(), v.number()]), v.transform(String));

const portfolioSchema = v.object({
  id: itemId,
  name: text,
  memberCanvasIds: listOf(itemId),
  createdAt: text,
});

const layoutSchema = v.object({
  /** Item keys of the canvases and portfolios on the top level, in order. */
  rootItemKeys: listOf(itemId),
  portfolios: v.nullish(v.record(v.string(), portfolioSchema), {}),
  /** The number in the next portfolio's name. Never reused. */
  nextPortfolioNumber: v.nullish(requiredInteger, 1),
});

/** A portfolio. Never empty. */
export type Portfolio = Readonly<v.InferOutput<typeof portfolioSchema>>;
export type StudioLayout = Readonly<v.InferOutput<typeof layoutSchema>>;

export const emptyLayout: StudioLayout = { rootItemKeys: [], portfolios: {}, nextPortfolioNumber: 1 };

export const studioCanvasItemKey = (canvasId: string) => `canvas:${canvasId}`;
const studioPortfolioItemKey = (portfolioId: string) => `portfolio:${portfolioId}`;

export function parseStudioItemKey(key: string): { readonly kind: string; readonly id: string } {
  const end = key.indexOf(':');
  return { kind: key.slice(0, Math.max(0, end)), id: key.slice(end + 1) };
}

const layoutKey = 'studio_layout';

export const StudioLayoutStorage = {
  /** Loads the layout, and adds missing canvases at the front. */
  loadLayout(canvasIds: readonly string[]): Promise<StudioLayout> {
    return StudioLayoutStorage.change((layout) =>
      addMissingCanvasesToRoot(removeDuplicates(layout), canvasIds),
    );
  },

  /** Changes the layout in one transaction, and returns it. */
  async change(edit: (layout: StudioLayout) => StudioLayout): Promise<StudioLayout> {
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

/** Early versions could add a canvas twice. */
export function removeDuplicates(layout: StudioLayout): StudioLayout {
  const { rootItemKeys, portfolios } = layout;
  const members = Object.values(portfolios).flatMap(({ memberCanvasIds }) => memberCanvasIds);
  const inPortfolios = new Set(members.map(studioCanvasItemKey));
  const once = [...new Set(rootItemKeys)].filter((key) => !inPortfolios.has(key));
  return once.length === rootItemKeys.length ? layout : { ...layout, rootItemKeys: once };
}

export function addMissingCanvasesToRoot(layout: StudioLayout, canvasIds: readonly string[]): StudioLayout {
  const { rootItemKeys, portfolios } = layout;
  const members = Object.values(portfolios).flatMap(({ memberCanvasIds }) => memberCanvasIds);
  const known = new Set([...rootItemKeys, ...members.map(studioCanvasItemKey)]);
  const missing = [...new Set(canvasIds.map(studioCanvasItemKey))].filter((key) => !known.has(key));
  return missing.length === 0 ? layout : { ...layout, rootItemKeys: [...missing, ...rootItemKeys] };
}

/** Moves a canvas to the front. If it is in a portfolio, moves it to the front there, and the portfolio to the top. */
export function promoteCanvasInLayout(layout: StudioLayout, canvasId: string): StudioLayout {
  const { rootItemKeys, portfolios } = layout;
  const portfolio = Object.values(portfolios).find(({ memberCanvasIds }) =>
    memberCanvasIds.includes(canvasId),
  );
  const key = portfolio ? studioPortfolioItemKey(portfolio.id) : studioCanvasItemKey(canvasId);
  const isFirst = rootItemKeys[0] === key && (!portfolio || portfolio.memberCanvasIds[0] === canvasId);
  if (isFirst || !rootItemKeys.includes(key)) return layout;
  const promoted = { ...layout, rootItemKeys: moveBefore(rootItemKeys, key, rootItemKeys[0]) };
  return portfolio
    ? reorderPortfolioMembers(promoted, portfolio.id, canvasId, portfolio.memberCanvasIds[0])
    : promoted;
}

/** Moves an item before `next`, or to the end. */
export function reorderRoot(layout: StudioLayout, key: string, next?: string): StudioLayout {
  return { ...layout, rootItemKeys: moveBefore(layout.rootItemKeys, key, next) };
}

export function reorderPortfolioMembers(
  layout: StudioLayout,
  portfolioId: string,
  canvasId: string,
  nextId?: string,
): StudioLayout {
  const { memberCanvasIds } = portfolioOf(layout, portfolioId);
  return changePortfolio(layout, portfolioId, {
    memberCanvasIds: moveBefore(memberCanvasIds, canvasId, nextId),
  });
}

export function renamePortfolio(layout: StudioLayout, portfolioId: string, name: string): StudioLayout {
  return changePortfolio(layout, portfolioId, { name });
}

/** The canvases must be on the top level. The portfolio takes the place of the first one. */
export function createPortfolio(layout: StudioLayout, memberCanvasIds: readonly string[]): StudioLayout {
  const [place, ...others] = memberCanvasIds.map(studioCanvasItemKey);
  const { rootItemKeys, portfolios, nextPortfolioNumber } = layout;
  if (![place, ...others].every((key) => rootItemKeys.includes(key!))) {
    throw new Error('[作品库][createPortfolio] 画布必须都在顶层 root');
  }
  const id = `portfolio_${CanvasStorage.generateCanvasId()}`;
  const portfolio: Portfolio = {
    id,
    name: `作品集${nextPortfolioNumber}`,
    memberCanvasIds,
    createdAt: formatDateTime(new Date()),
  };
  return {
    rootItemKeys: rootItemKeys
      .filter((key) => !others.includes(key))
      .map((key) => (key === place ? studioPortfolioItemKey(id) : key)),
    portfolios: { ...portfolios, [id]: portfolio },
    nextPortfolioNumber: nextPortfolioNumber + 1,
  };
}

export function addCanvasToPortfolio(
  layout: StudioLayout,
  canvasId: string,
  portfolioId: string,
): StudioLayout {
  portfolioOf(layout, portfolioId);
  const key = studioCanvasItemKey(canvasId);
  return updateMembers(
    { ...layout, rootItemKeys: layout.rootItemKeys.filter((other) => other !== key) },
    (portfolio) => {
      const others = portfolio.memberCanvasIds.filter((id) => id !== canvasId);
      return portfolio.id === portfolioId ? [...others, canvasId] : others;
    },
  );
}

/** Puts the canvas before the portfolio, or in its place if the portfolio is empty now. */
export function removeCanvasFromPortfolio(
  layout: StudioLayout,
  canvasId: string,
  portfolioId: string,
): StudioLayout {
  // Another tab has done this already.
  if (!layout.portfolios[portfolioId]?.memberCanvasIds.includes(canvasId)) return layout;
  const place = layout.rootItemKeys.indexOf(studioPortfolioItemKey(portfolioId));
  const rootItemKeys = layout.rootItemKeys.toSpliced(place, 0, studioCanvasItemKey(canvasId));
  return updateMembers({ ...layout, rootItemKeys }, ({ memberCanvasIds }) =>
    memberCanvasIds.filter((id) => id !== canvasId),
  );
}

/** Removes canvases that no longer exist. */
export function pruneOrphans(layout: StudioLayout, validCanvasIds: ReadonlySet<string>): StudioLayout {
  const rootItemKeys = layout.rootItemKeys.filter((key) => {
    const { kind, id } = parseStudioItemKey(key);
    return kind === 'canvas' ? validCanvasIds.has(id) : kind === 'portfolio';
  });
  return updateMembers({ ...layout, rootItemKeys }, ({ memberCanvasIds }) =>
    memberCanvasIds.filter((id) => validCanvasIds.has(id)),
  );
}

/** Updates the members of all portfolios, and removes empty ones. */
function updateMembers(
  layout: StudioLayout,
  membersOf: (portfolio: Portfolio) => readonly string[],
): StudioLayout {
  const portfolios = Object.fromEntries(
    Object.entries(layout.portfolios)
      .map(([id, portfolio]) => [id, { ...portfolio, memberCanvasIds: membersOf(portfolio) }] as const)
      .filter(([, { memberCanvasIds }]) => memberCanvasIds.length > 0),
  );
  const rootItemKeys = layout.rootItemKeys.filter((key) => {
    const { kind, id } = parseStudioItemKey(key);
    return kind !== 'portfolio' || portfolios[id] !== undefined;
  });
  return { ...layout, rootItemKeys, portfolios };
}

function portfolioOf(layout: StudioLayout, id: string): Portfolio {
  const portfolio = layout.portfolios[id];
  // Another tab may have emptied and thus removed it.
  if (!portfolio) throw new Error(`[作品库] 作品集不存在 portfolioId=${id}`);
  return portfolio;
}

function changePortfolio(layout: StudioLayout, id: string, changes: Partial<Portfolio>): StudioLayout {
  const portfolio = portfolioOf(layout, id);
  return { ...layout, portfolios: { ...layout.portfolios, [id]: { ...portfolio, ...changes } } };
}

/** Without `next`, moves the item to the end. */
function moveBefore(list: readonly string[], item: string, next: string | undefined): readonly string[] {
  if (item === next || !list.includes(item)) return list;
  const others = list.filter((other) => other !== item);
  const place = next === undefined ? -1 : others.indexOf(next);
  return others.toSpliced(place < 0 ? others.length : place, 0, item);
}
