import type { Recording } from '../../src/core/drawing/engine.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import { intersect, unite, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Layer, Stack } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

/** A part of a surface, and the pixels that undo or redo puts there. Blank parts have none. */
export interface Patch {
  readonly surface: Surface;
  readonly rect: Rect;
  pixels: Uint32Array<ArrayBuffer> | undefined;
}

interface Step {
  /** Set if layers were added, removed, moved or changed in their properties. */
  stack: Stack | undefined;
  readonly patches: readonly Patch[];
  /** The active layer at that time. */
  activeId: number;
  /** Before this step. */
  frameCount: number;
}

export interface Change {
  readonly before: Stack;
  readonly after: Stack;
  readonly painted: readonly Pick<Patch, 'surface' | 'rect'>[];
  /** For undo and redo: the layer to activate. */
  readonly activeId?: number;
  readonly isUndo?: boolean;
}

const maxSteps = 200;
const maxBytes = 300e6;

/** The layers of a document, with its undo history. */
export class Artwork {
  readonly width: number;
  readonly height: number;
  activeId = 0;
  /** The number of film frames recorded from this document. */
  frameCount = 0;
  #stack: Stack = { background: { color: [255, 255, 255], isHidden: false }, layers: [] };
  #past: Step[] = [];
  #future: Step[] = [];
  /** The stack before a slider began to move. */
  #still: Stack | undefined;

  constructor(width: number, height: number) {
    this.width = width;
    this.height = height;
  }

  get stack(): Stack {
    return this.#stack;
  }

  get undoSize(): number {
    return this.#past.length + (this.#still ? 1 : 0);
  }

  get redoSize(): number {
    return this.#future.length;
  }

  /** Compare this to find out whether a step was added. The number of steps can't tell, since it is limited. */
  get lastStep(): object | undefined {
    return this.#past.at(-1);
  }

  /** Whether a slider is moving. */
  get isMoving(): boolean {
    return this.#still !== undefined;
  }

  layer(id: number): Layer {
    const found = this.#stack.layers.find((layer) => layer.id === id);
    if (!found) throw engineError('UNKNOWN_LAYER', `There is no layer ${id}`);
    return found;
  }

  change(
    edit: (stack: Stack) => Stack,
    recording: Recording = 'step',
    patches: readonly Patch[] = [],
  ): Change {
    const before = this.#stack;
    this.#stack = edit(before);
    if (recording === 'live') this.#still ??= before;
    else if (recording === 'none') {
      if (this.#still) this.#still = edit(this.#still);
      for (const step of [...this.#past, ...this.#future]) step.stack &&= edit(step.stack);
    } else if (this.#still || this.#stack !== before || patches.length > 0) {
      this.#remember({ stack: this.#still ?? before, patches });
    }
    return { before, after: this.#stack, painted: patches };
  }

  /** Adds a change of pixels to the history, after it was made. */
  painted(patches: readonly Patch[]): Change {
    if (patches.length > 0) this.#remember({ stack: this.#still, patches });
    return { before: this.#stack, after: this.#stack, painted: patches };
  }

  #remember(step: Omit<Step, 'activeId' | 'frameCount'>): void {
    this.#still = undefined;
    this.#future = [];
    this.#past.push({ ...step, activeId: this.activeId, frameCount: this.frameCount });
    while (this.#past.length > 1 && (this.#past.length > maxSteps || this.#rememberedBytes() > maxBytes)) {
      this.#past.shift();
    }
  }

  #rememberedBytes(): number {
    let bytes = 0;
    const counted = new Set(this.#stack.layers.map((layer) => layer.surface));
    for (const { stack, patches } of this.#past) {
      for (const { pixels } of patches) bytes += pixels?.byteLength ?? 0;
      for (const { surface } of stack?.layers ?? []) {
        if (!counted.has(surface)) bytes += surface.bytes;
        counted.add(surface);
      }
    }
    return bytes;
  }

  undo(): Change | undefined {
    if (this.#still) this.#remember({ stack: this.#still, patches: [] });
    const change = this.#swap(this.#past, this.#future);
    return change && { ...change, isUndo: true };
  }

  redo(): Change | undefined {
    return this.#swap(this.#future, this.#past);
  }

  #swap(from: Step[], to: Step[]): Change | undefined {
    const step = from.pop();
    if (!step) return undefined;
    const before = this.#stack;
    if (step.stack) {
      this.#stack = step.stack;
      step.stack = before;
    }
    for (const patch of step.patches) patch.pixels = patch.surface.swap(patch.rect, patch.pixels);
    to.push(step);
    this.frameCount = step.frameCount;
    const change = { before, after: this.#stack, painted: step.patches };
    if (hasSameLayers(before, this.#stack)) return change;
    const { activeId } = step;
    step.activeId = this.activeId;
    return { ...change, activeId };
  }

  forgetSteps(): void {
    this.#past = [];
    this.#future = [];
    this.#still = undefined;
  }
}

function hasSameLayers({ layers }: Stack, other: Stack): boolean {
  const ids = new Set(other.layers.map(({ id }) => id));
  return layers.length === ids.size && layers.every(({ id }) => ids.has(id));
}

/** Copies pixels before they change. */
export function takePatches(surface: Surface, rect: Rect): Patch[] {
  return surface.tilesIn(rect).map((tile) => {
    const part = intersect(rect, surface.tileRect(tile))!;
    return { surface, rect: part, pixels: surface.cut(part) };
  });
}

const everywhere: Rect = { left: 0, top: 0, width: Infinity, height: Infinity };

/** Where the picture may have changed. */
export function changedArea({ before, after, painted }: Change): Rect | undefined {
  let area: Rect | undefined;
  for (const { rect } of painted) area = unite(area, rect);
  if (before === after) return area;
  if (before.background !== after.background) return everywhere;
  const [old, now] = [before.layers, after.layers];
  let start = 0;
  while (start < old.length && start < now.length && old[start] === now[start]) start += 1;
  let end = 0;
  while (end < old.length - start && end < now.length - start && old.at(-1 - end) === now.at(-1 - end))
    end += 1;
  // Layers that are clipped to a changed one are affected too.
  while (end > 0 && now.at(-end)!.isClipped) end -= 1;
  for (const layer of [...old.slice(start, old.length - end), ...now.slice(start, now.length - end)]) {
    area = unite(area, layer.surface.bounds());
  }
  return area;
}
