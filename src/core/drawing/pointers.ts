import { isDoubleTap } from '../doubleTap.ts';
import { distance, type Point } from '../pixels/geometry.ts';
import type { PointerInput, Sample } from './pointerInput.ts';

/** What the pointers together ask for. */
export interface Gestures {
  /** Answers whether there is a stroke now; a locked layer takes none. */
  beginStroke(samples: readonly Sample[]): boolean;
  extendStroke(samples: readonly Sample[]): void;
  endStroke(): void;
  cancelStroke(): void;
  /** Two fingers began or ended moving the document. */
  holdView(isHeld: boolean): void;
  moveView(from: Point, to: Point, factor: number, turn: number): void;
  tap(fingers: 1 | 2 | 3): void;
  /** A finger that was held still looks for a colour. Without this it may rest as long as it likes, and then move. */
  pickColor?(phase: 'start' | 'update' | 'end' | 'cancel', at: Point, pointerId: number): void;
}

interface Finger {
  readonly down: Sample;
  last: Sample;
  travel: number;
  contact: number;
}

type State =
  | { readonly name: 'idle' }
  | { readonly name: 'drawing'; readonly id: number; readonly isTouch: boolean }
  /** Could still be a tap that closes a panel, or the first of two fingers: nothing may flash up below it. */
  | { readonly name: 'waiting'; readonly id: number; readonly isTouch: boolean; readonly samples: Sample[] }
  /** Two fingers move the document, unless it becomes a tap; a third one can only tap. */
  | {
      readonly name: 'moving';
      readonly isHeld: boolean;
      /** When that began. */
      readonly heldTime?: number;
      readonly since: number;
      readonly fingers: 2 | 3;
      /** In radians; endless once the document turns with the fingers. */
      readonly turned: number;
    }
  | { readonly name: 'picking'; readonly id: number }
  /** What is down has had its turn; all fingers must be lifted first. */
  | { readonly name: 'spent' };

/** A tap moves no further than this. */
const tapSlop = 12;
/** A finger that moves further draws. */
const drawSlop = 6;
/** Fingers that only zoom turn by less, which must not leave the document crooked. */
const turnSlop = 0.12;
const tapTime = 380;
const holdTime = 500;
/** A finger's stroke older than this was meant, so a second finger ends it instead of taking it back. */
const youngStroke = 400;
/** No fingertip touches as widely as a palm. */
const palmWidth = 64;
/** A hand that has just held the pen here, or still does, rests on the screen. */
const penTime = 1000;

/**
 * Tells strokes, taps and two-finger moves apart. A pen always draws. Once one was seen a finger no longer does, but
 * held still it picks a colour.
 */
export class Pointers {
  isDrawingEnabled = true;
  /** While a panel is open, a tap closes it and leaves no dot. */
  holdsTaps = false;
  /** Whether a second finger takes back also what has gone on for long: half a shape is none. */
  takesBackAll = false;
  /** When a pen was last near, by the time of its points; endless while it hovers. */
  #penTime: number | undefined;
  /** The last tap that was held. A second one there goes with it, though no panel is open by then. */
  #heldTap: Sample | undefined;
  #state: State = { name: 'idle' };
  readonly #fingers = new Map<number, Finger>();
  #holdTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #gestures: Gestures;

  constructor(gestures: Gestures) {
    this.#gestures = gestures;
  }

  /** Nothing is down. */
  get isIdle(): boolean {
    return this.#state.name === 'idle' && this.#fingers.size === 0;
  }

  get isDrawing(): boolean {
    return this.#state.name === 'drawing';
  }

  /** A pen comes near or goes away, without touching. */
  hover(isNear: boolean, time: number): void {
    this.#penTime = isNear ? Infinity : time;
  }

  /** Whoever has put the pen away draws on the next canvas with a finger. */
  forgetPen(): void {
    this.#penTime = undefined;
  }

  handle({ id, kind, phase, samples, contact = 0 }: PointerInput): void {
    const isTouch = kind === 'touch';
    if (kind === 'pen') this.#penTime = samples.at(-1)!.time;
    if (phase === 'down') {
      if (isTouch) this.#fingerDown(id, samples, contact);
      else this.#penDown(id, kind, samples);
      return;
    }
    const finger = this.#fingers.get(id);
    if (isTouch && !finger) return;
    const last = samples.at(-1)!;
    if (finger) {
      finger.travel = Math.max(finger.travel, distance(finger.down, last));
      finger.contact = Math.max(finger.contact, contact);
      if (finger.travel > tapSlop) clearTimeout(this.#holdTimer);
    }
    if (phase === 'move') this.#move(id, samples);
    else this.#up(id, samples, phase === 'cancel');
    if (finger) finger.last = last;
    if (phase !== 'move') {
      this.#fingers.delete(id);
      if (this.#state.name === 'spent' && this.#fingers.size === 0) this.#state = { name: 'idle' };
    }
  }

  /** Ends what is going on, and keeps what was drawn. */
  stop(): void {
    clearTimeout(this.#holdTimer);
    const state = this.#state;
    if (state.name === 'drawing') this.#gestures.endStroke();
    if (state.name === 'moving' && state.isHeld) this.#gestures.holdView(false);
    if (state.name === 'picking') {
      this.#gestures.pickColor?.('cancel', this.#fingers.get(state.id)!.last, state.id);
    }
    this.#state = this.#fingers.size > 0 ? { name: 'spent' } : { name: 'idle' };
  }

  #penDown(id: number, kind: 'mouse' | 'pen', samples: readonly Sample[]): void {
    const state = this.#state;
    if (state.name === 'drawing' && !state.isTouch) return;
    if (state.name === 'drawing') this.#gestures.cancelStroke();
    else this.stop();
    this.#begin(id, false, samples);
  }

  #fingerDown(id: number, samples: readonly Sample[], contact: number): void {
    const state = this.#state;
    if ((state.name === 'drawing' || state.name === 'waiting') && !state.isTouch) return;
    // A hand may rest beside the finger that draws. Alone and without a pen it may be a thick thumb.
    if (contact > palmWidth && (this.#fingers.size > 0 || this.#penTime !== undefined)) return;
    this.#fingers.set(id, { down: samples[0]!, last: samples.at(-1)!, travel: 0, contact });
    clearTimeout(this.#holdTimer);
    if (this.#fingers.size === 1) {
      if (this.#gestures.pickColor) this.#holdTimer = setTimeout(() => this.#hold(id), holdTime);
      this.#begin(id, true, samples);
    } else if (this.#fingers.size === 2 && state.name !== 'picking') {
      const since = this.#fingers.values().next().value!.down.time;
      if (state.name === 'drawing') {
        if (this.takesBackAll || samples[0]!.time - since < youngStroke) this.#gestures.cancelStroke();
        else this.#gestures.endStroke();
      }
      this.#state = { name: 'moving', isHeld: false, since, fingers: 2, turned: 0 };
    } else if (state.name === 'moving' && !state.isHeld) {
      this.#state = this.#fingers.size === 3 ? { ...state, fingers: 3 } : { name: 'spent' };
    }
  }

  #begin(id: number, isTouch: boolean, samples: readonly Sample[]): void {
    const mayTap = isTouch || this.#holdsTap(samples[0]!);
    if (mayTap) this.#state = { name: 'waiting', id, isTouch, samples: [...samples] };
    else this.#draw(id, isTouch, samples);
  }

  #holdsTap(start: Sample): boolean {
    return this.holdsTaps || isDoubleTap(this.#heldTap, start);
  }

  #draw(id: number, isTouch: boolean, samples: readonly Sample[]): void {
    clearTimeout(this.#holdTimer);
    const mayDraw = this.isDrawingEnabled && !(isTouch && this.#penTime !== undefined);
    const isDrawing = mayDraw && this.#gestures.beginStroke(samples);
    if (isDrawing) this.#state = { name: 'drawing', id, isTouch };
    else this.#state = isTouch ? { name: 'spent' } : { name: 'idle' };
  }

  #move(id: number, samples: readonly Sample[]): void {
    const state = this.#state;
    if (state.name === 'drawing' && state.id === id) this.#gestures.extendStroke(samples);
    else if (state.name === 'waiting' && state.id === id) {
      state.samples.push(...samples);
      const slop = this.#holdsTap(state.samples[0]!) ? tapSlop : drawSlop;
      if (distance(state.samples[0]!, samples.at(-1)!) > slop) this.#draw(id, state.isTouch, state.samples);
    } else if (state.name === 'picking' && state.id === id) {
      this.#gestures.pickColor?.('update', samples.at(-1)!, id);
    } else if (state.name === 'moving' && this.#fingers.size > 1) this.#moveView(state, id, samples.at(-1)!);
  }

  #moveView(state: State & { name: 'moving' }, id: number, now: Sample): void {
    const [[firstId, first], second] = [...this.#fingers].slice(0, 2) as [[number, Finger], [number, Finger]];
    if (id !== firstId && id !== second[0]) return;
    const still = id === firstId ? second[1] : first;
    const moved = id === firstId ? first : second[1];
    if (!state.isHeld) {
      // The two fingers of a tap tremble too.
      if (moved.travel <= tapSlop) return;
      if (state.fingers === 3) {
        this.#state = { name: 'spent' };
        return;
      }
      this.#state = { ...state, isHeld: true, heldTime: now.time };
      this.#gestures.holdView(true);
      return;
    }
    // Fingers tell of the same moment one after the other: both begin from there.
    if (now.time === state.heldTime) return;
    const before = { x: moved.last.x - still.last.x, y: moved.last.y - still.last.y };
    const after = { x: now.x - still.last.x, y: now.y - still.last.y };
    const length = Math.hypot(before.x, before.y);
    const factor = length > 1 ? Math.max(0.1, Math.hypot(after.x, after.y) / length) : 1;
    const turn = Math.atan2(before.x * after.y - before.y * after.x, before.x * after.x + before.y * after.y);
    const turned = state.turned + turn;
    // Side by side they seem to turn, too, until the other one has told where it is.
    const isTurning = Math.min(Math.abs(state.turned), Math.abs(turned)) > turnSlop;
    this.#state = { ...state, turned: isTurning ? Infinity : turned };
    const middle = ({ x, y }: Point) => ({ x: (x + still.last.x) / 2, y: (y + still.last.y) / 2 });
    this.#gestures.moveView(middle(moved.last), middle(now), factor, isTurning ? turn : 0);
  }

  #up(id: number, samples: readonly Sample[], isCancelled: boolean): void {
    const state = this.#state;
    clearTimeout(this.#holdTimer);
    if (state.name === 'drawing' && state.id === id) {
      if (isCancelled && state.isTouch) this.#gestures.cancelStroke();
      else {
        this.#gestures.extendStroke(samples);
        this.#gestures.endStroke();
      }
      this.#state = { name: 'spent' };
    } else if (state.name === 'waiting' && state.id === id) {
      if (!isCancelled && this.#holdsTap(state.samples[0]!)) {
        if (this.holdsTaps) this.#heldTap = samples.at(-1);
        this.#gestures.tap(1);
      } else if (!isCancelled) {
        this.#draw(id, state.isTouch, state.samples);
        if (this.isDrawing) this.#gestures.endStroke();
      }
      this.#state = { name: 'spent' };
    } else if (state.name === 'picking' && state.id === id) {
      this.#gestures.pickColor?.(isCancelled ? 'cancel' : 'end', samples.at(-1)!, id);
      this.#state = { name: 'spent' };
    } else if (state.name === 'moving' && state.isHeld && this.#fingers.size === 2) {
      this.#gestures.holdView(false);
      this.#state = { name: 'spent' };
    } else if (state.name === 'moving' && !state.isHeld && this.#fingers.size === 1) {
      if (!isCancelled && samples.at(-1)!.time - state.since <= tapTime) this.#gestures.tap(state.fingers);
      this.#state = { name: 'spent' };
    }
  }

  #hold(id: number): void {
    const finger = this.#fingers.get(id);
    if (!finger || this.#fingers.size > 1 || !this.isDrawingEnabled) return;
    // A palm rests for long too, and must not change the colour.
    const isPenNear = this.#penTime !== undefined && this.#penTime + penTime > finger.down.time;
    if (isPenNear || finger.contact > palmWidth) return;
    this.#state = { name: 'picking', id };
    this.#gestures.pickColor?.('start', finger.last, id);
  }

  /** The colour was taken elsewhere, or none is wanted. */
  stopPicking(): void {
    if (this.#state.name === 'picking') this.#state = { name: 'spent' };
  }
}
