import { maxNameLength } from '../../core/canvasRecords.ts';
import { StateError } from '../../core/container.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { asJsonMap, parseIntLenient, textOrEmpty, trimToNull, type JsonMap } from '../../core/json.ts';
import { formatDateTime, parseDateTime } from '../../core/format.ts';
import { AppLogger, logTaggedError } from '../../core/log.ts';
import { Problem } from '../../core/problem.ts';
import { StorageBox } from '../../core/storage.ts';

/** A canvas's entry in the list of its account. */
export interface CanvasDocumentMeta {
  readonly id: string;
  readonly name: string;
  readonly createdAt: Date;
  readonly width: number;
  readonly height: number;
  /** Relative to the documents folder, or absolute. */
  readonly previewImagePath?: string | undefined;
  readonly previewUpdatedAt?: Date | undefined;
  readonly ownerUserId?: number | undefined;
  readonly creationMode?: string | undefined;
}

export const CanvasDocumentMeta = {
  /** Throws if the record is invalid. */
  fromJson(map: JsonMap): CanvasDocumentMeta {
    const first = (...keys: readonly string[]) =>
      keys.map((key) => map[key]).find((value) => value !== undefined && value !== null);
    const size = (value: unknown, fallback: number) => {
      if (value === undefined) return fallback;
      if (typeof value === 'number' && Number.isFinite(value)) return value;
      throw new TypeError('画布尺寸类型非法');
    };
    const created = first('createdAt', 'created_at', 'createTime');
    const createdAt = created === undefined ? new Date() : parseDateTime(created);
    const id = textOrEmpty(first('id', '_id'));
    const name = first('name', 'title');
    const { previewImagePath } = map;
    if (!id) throw new TypeError('画布没有 id');
    if (!createdAt) throw new SyntaxError('画布创建时间非法');
    return {
      id,
      name: name === undefined ? '未命名画布' : textOrEmpty(name).slice(0, maxNameLength),
      createdAt,
      width: size(first('width', 'canvasWidth'), 960),
      height: size(first('height', 'canvasHeight'), 1280),
      previewImagePath: typeof previewImagePath === 'string' ? previewImagePath : undefined,
      previewUpdatedAt: parseDateTime(map.previewUpdatedAt),
      ownerUserId: parseIntLenient(first('ownerUserId', 'userId')),
      creationMode: trimToNull(map.creationMode) ?? undefined,
    };
  },

  toJson(meta: CanvasDocumentMeta): JsonMap {
    const { createdAt, previewUpdatedAt } = meta;
    const fields = Object.entries({
      ...meta,
      createdAt: formatDateTime(createdAt),
      previewUpdatedAt: previewUpdatedAt && formatDateTime(previewUpdatedAt),
    });
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
  },
};

/** Lists of canvases reload. After `drawn`, the canvas moves to the front. */
export const canvasChanged = new AppEvent<{
  readonly canvasId: string;
  readonly change: 'created' | 'drawn' | 'edited' | 'deleted';
}>('CanvasChanged');

/** The account that created a canvas. Unknown for old canvases. */
export function ownerOf(canvasId: string): number | undefined {
  const id = /^u(\d+)_/.exec(canvasId)?.[1];
  return id === undefined ? undefined : Number(id);
}

export const listKey = 'canvasList';

let userId: number | undefined;
let lastId = 0;

/** The canvases of the account that is signed in. */
export const CanvasStorage = {
  get currentUserId(): number | undefined {
    return userId;
  },

  /** Only switches to the account. `openAccountCanvases` also repairs its list. */
  bindAccount(id: number): void {
    if (!(id > 0)) throw new RangeError('无效的用户 id');
    if (id === userId) return;
    userId = id;
    AppLogger.info(`[画布存储][CanvasStorage.bindAccount] 已绑定账号 userId=${id}`);
  },

  clearCurrentUser(): void {
    userId = undefined;
    AppLogger.info('[画布存储][CanvasStorage.clearCurrentUser] 已清除当前用户');
  },

  generateCanvasId(): string {
    if (userId === undefined)
      throw new StateError('[画布存储][CanvasStorage.generateCanvasId] 未设置当前用户');
    // Canvases created at the same moment must not share an id.
    lastId = Math.max(lastId + 1, Math.trunc((performance.timeOrigin + performance.now()) * 1000));
    return `u${userId}_${lastId}`;
  },

  /** The last one drawn on comes first. Empty for guests. */
  async getCanvasListAsync(): Promise<readonly CanvasDocumentMeta[]> {
    if (userId === undefined) {
      AppLogger.warning('[画布存储][CanvasStorage.getCanvasListAsync] 当前未登录，返回空作品列表');
      return [];
    }
    const time = ({ previewUpdatedAt, createdAt }: CanvasDocumentMeta) =>
      (previewUpdatedAt ?? createdAt).getTime();
    const metas = readEntries(await canvasListBox().get(listKey)).flatMap(({ meta }) => meta ?? []);
    return metas.toSorted((a, b) => time(b) - time(a));
  },

  async findCanvasById(id: string): Promise<CanvasDocumentMeta | undefined> {
    return (await CanvasStorage.getCanvasListAsync()).find((meta) => meta.id === id);
  },

  /** Adds a canvas, or replaces the one with its id. */
  async upsertCanvas(meta: CanvasDocumentMeta): Promise<void> {
    const owner = ownerOf(meta.id);
    // Its owner has signed out since the canvas was started.
    if (owner !== undefined && owner !== userId) throw new Problem('账号已切换，作品未加入列表');
    await changeList((entries) => {
      const index = entries.findIndex((entry) => entry.meta?.id === meta.id);
      const entry = { meta, stored: undefined };
      return index < 0 ? [entry, ...entries] : entries.with(index, entry);
    });
    AppEventBus.fire(canvasChanged, { canvasId: meta.id, change: 'created' });
  },

  /** Changes only the given fields. Ignores a canvas that isn't in the list. */
  async updateCanvas(id: string, changes: Partial<Omit<CanvasDocumentMeta, 'id'>>): Promise<void> {
    await changeList((entries) =>
      entries.map((entry) =>
        entry.meta?.id === id ? { meta: { ...entry.meta, ...changes }, stored: undefined } : entry,
      ),
    );
    const change = changes.previewUpdatedAt ? 'drawn' : 'edited';
    AppEventBus.fire(canvasChanged, { canvasId: id, change });
  },

  async removeCanvas(id: string): Promise<void> {
    await changeList((entries) => entries.filter(({ meta }) => meta?.id !== id));
    AppEventBus.fire(canvasChanged, { canvasId: id, change: 'deleted' });
  },
};

/** The studio keeps the order and groups of its canvases here too. */
export function canvasListBox(ownerId = userId): StorageBox {
  if (ownerId === undefined)
    throw new StateError('[画布存储][CanvasStorage] 未绑定当前账号，禁止读取或写入作品');
  return new StorageBox(`canvas_list_${ownerId}`);
}

interface ListEntry {
  /** Written back unchanged if it can't be read. */
  readonly stored: unknown;
  /** Missing if the entry can't be read. */
  readonly meta: CanvasDocumentMeta | undefined;
}

export function readEntries(value: unknown): readonly ListEntry[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new TypeError('作品列表存储结构损坏');
  return value.map((stored: unknown) => {
    try {
      const map = asJsonMap(stored);
      if (!map) throw new TypeError('作品列表存在无效条目');
      return { stored, meta: CanvasDocumentMeta.fromJson(map) };
    } catch (error) {
      logTaggedError('画布存储', 'readCanvasMetaList', '跳过无法读取的作品条目', error);
      return { stored, meta: undefined };
    }
  });
}

export const isIntactList = (list: unknown) =>
  Array.isArray(list) && readEntries(list).every(({ meta }) => meta !== undefined);

async function changeList(change: (entries: readonly ListEntry[]) => readonly ListEntry[]): Promise<void> {
  const ownerUserId = userId;
  await canvasListBox().update(listKey, (value) =>
    change(readEntries(value)).map(({ stored, meta }) =>
      meta && stored === undefined ? CanvasDocumentMeta.toJson({ ...meta, ownerUserId }) : stored,
    ),
  );
}
