import { useEffect, useRef, type MouseEvent } from 'react';
import { doubleTapTime, isDoubleTap, repeatTime, sameSpot, type Tap } from '../core/doubleTap.ts';
import { distance, type Point } from '../core/pixels/geometry.ts';

/** For elements that tell one tap from two. A single one waits a moment; the keyboard's doesn't. */
export function useTaps({
  onTap,
  onDoubleTap,
}: {
  readonly onTap?: () => unknown;
  readonly onDoubleTap: (point: Point) => unknown;
}): (event: MouseEvent) => void {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return ({ clientX: x, clientY: y, detail }) => {
    if (detail === 0) {
      onTap?.();
      return;
    }
    if (timer.current !== undefined) {
      clearTimeout(timer.current);
      timer.current = undefined;
      onDoubleTap({ x, y });
      return;
    }
    timer.current = setTimeout(() => {
      timer.current = undefined;
      onTap?.();
    }, doubleTapTime);
  };
}

/** For what opens or closes below a finger: the click that it still brings would fall on something else. */
export function ignoreNextClick(): void {
  const end = () => {
    removeEventListener('click', ignore, true);
    removeEventListener('pointerdown', end, true);
  };
  const ignore = (event: globalThis.MouseEvent) => {
    // The keyboard has nothing to do with it.
    if (event.detail === 0) return;
    drop(event);
    end();
  };
  addEventListener('click', ignore, true);
  addEventListener('pointerdown', end, true);
}

/** What quick taps at one place are aimed at, as it was before the first of them. */
interface Aim extends Tap {
  readonly thing: Element;
  readonly look: string;
  /** When the first of them came down. */
  readonly start: number;
  /** When it was lifted, once it was. */
  time: number;
  isRepeated: boolean;
  readonly isMouse: boolean;
}

let aim: Aim | undefined;
/** What a finger does that may only tap again. */
let held: PointerEvent[] = [];
let restTimer: ReturnType<typeof setTimeout> | undefined;
/** One that such a tap has met: the browser's own sliders follow a finger, whoever else hears of it. */
let slider: HTMLInputElement | undefined;
let sliderValue = '';
/** A finger that moves further means it, in pixels. */
const tapSlop = 6;
/** One that rests for longer, too: it holds something, in milliseconds. */
const restTime = 200;

/**
 * People tap twice without meaning to. The second tap does nothing where the first one has changed what lies below the
 * finger: another thing has come there, or the button says something else. So nobody who opens, closes or switches
 * something has to think of it. Quick taps that leave all as it is below them count, as on keys and for dots. A finger
 * that moves or rests is no tap: whoever follows pointers hears of it late, but from its beginning on.
 */
export function guardDoubleTaps(): () => void {
  const stop = new AbortController();
  const listen = <T extends Event = PointerEvent>(type: string, hear: (event: T) => void) =>
    addEventListener(type, (event) => event.isTrusted && hear(event as unknown as T), {
      capture: true,
      signal: stop.signal,
    });
  listen('pointerdown', begin);
  for (const type of ['pointerup', 'pointercancel']) listen(type, end);
  // Pressing a mouse, or what stands for it after a touch, moves the focus.
  for (const type of ['mousedown', 'click']) {
    listen(type, (event: globalThis.MouseEvent) => {
      // The keyboard aims at no place, and the clicks of a mouse are counted.
      const isSingle = event.detail === 0 || (aim?.isMouse && event.detail === 1);
      if (aim?.isRepeated && !isSingle && isAstray(event, aim)) drop(event);
    });
  }
  for (const type of ['input', 'change']) {
    listen(type, (event: Event) => {
      if (!slider || event.target !== slider || event.timeStamp - aim!.time > repeatTime) return;
      slider.value = sliderValue;
      event.stopImmediatePropagation();
    });
  }
  return () => stop.abort();
}

function begin(event: PointerEvent): void {
  // Two fingers, or a pen and a hand, are no double tap.
  release();
  if (!event.isPrimary) return;
  const { clientX: x, clientY: y, timeStamp: time } = event;
  const target = event.target as Element;
  // Who switches something on and off again is slower than a double tap.
  const isMeant = aim && time - aim.start >= doubleTapTime && aim.thing.contains(target);
  if (aim && !isMeant && isDoubleTap(aim, { x, y, time })) {
    aim.isRepeated = true;
    // What only looks different hears of the finger: it may be held or carried now.
    if (!isGone(aim)) return;
    hold(event);
    for (const type of moves) addEventListener(type, follow, true);
    restTimer = setTimeout(release, restTime);
    if (target.matches('input[type="range"]')) slider = target as HTMLInputElement;
    sliderValue = slider?.value ?? '';
    return;
  }
  const thing = target.closest('button, a, label, [role="slider"]') ?? target;
  const isMouse = event.pointerType === 'mouse';
  aim = { x, y, thing, look: lookOf(thing), start: time, time, isRepeated: false, isMouse };
}

/** Heard only when needed: the second kind makes browsers tell of every little move. */
const moves = ['pointermove', 'pointerrawupdate'] as const;

function follow(given: Event): void {
  const event = given as PointerEvent;
  const first = held[0]!;
  if (event.pointerId !== first.pointerId) return;
  if (Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY) > tapSlop) release();
  else hold(event);
}

function end(event: PointerEvent): void {
  if (event.pointerId === held[0]?.pointerId) {
    hold(event);
    forget();
  } else if (aim && event.isPrimary && !aim.isRepeated) {
    aim.time = event.timeStamp;
    // What has moved was no tap, so none can repeat it.
    const way = distance(aim, { x: event.clientX, y: event.clientY });
    if (event.type === 'pointercancel' || way > sameSpot) aim = undefined;
  }
}

function hold(event: PointerEvent): void {
  held.push(event);
  event.stopImmediatePropagation();
}

function forget(): readonly PointerEvent[] {
  clearTimeout(restTimer);
  for (const type of moves) removeEventListener(type, follow, true);
  const events = held;
  held = [];
  return events;
}

function release(): void {
  slider = undefined;
  for (const event of forget()) {
    const target = event.target!;
    // Firefox carries an event that was stopped no further, unless it begins anew.
    event.initEvent(event.type, event.bubbles, event.cancelable);
    target.dispatchEvent(event);
  }
}

/** Whether something else lies now where the first tap was. */
const isGone = ({ x, y, thing }: Aim) => !thing.contains(document.elementFromPoint(x, y));

/** Whether a later tap isn't meant for what it meets. */
function isAstray({ target }: Event, aim: Aim): boolean {
  const { thing, look } = aim;
  return isGone(aim) || (thing.contains(target as Node) && lookOf(thing) !== look);
}

/** What a button says. */
function lookOf(thing: Element): string {
  if (!thing.matches('button, label')) return '';
  const names = thing.getAttributeNames().filter((name) => name.startsWith('aria-'));
  const isChecked = thing instanceof HTMLLabelElement && (thing.control as HTMLInputElement | null)?.checked;
  return [...names.map((name) => thing.getAttribute(name)), thing.textContent, isChecked].join();
}

function drop(event: globalThis.MouseEvent): void {
  event.stopPropagation();
  event.preventDefault();
}
