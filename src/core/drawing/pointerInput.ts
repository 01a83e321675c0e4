import type { Point } from '../pixels/geometry.ts';

/** One place of a pointer, in logical pixels of the view; angles in radians, time in milliseconds. */
export interface Sample extends Point {
  readonly pressure: number;
  readonly tilt: number;
  readonly azimuth: number;
  readonly twist: number;
  readonly time: number;
}

export interface PointerInput {
  readonly id: number;
  readonly kind: 'mouse' | 'pen' | 'touch';
  readonly phase: 'down' | 'move' | 'up' | 'cancel';
  /** At least one, the oldest first. */
  readonly samples: readonly Sample[];
  /** How wide a finger touches, in logical pixels. */
  readonly contact?: number;
}

/** What a pointer event tells, with all places that the pointer came through since the last one. */
export function inputOf(event: PointerEvent, phase: PointerInput['phase'], origin: Origin): PointerInput {
  const coalesced = phase === 'move' ? (event.getCoalescedEvents?.() ?? []) : [];
  const samples = (coalesced.length > 0 ? coalesced : [event]).map((part) => sampleOf(part, origin));
  const kind = event.pointerType === 'pen' || event.pointerType === 'touch' ? event.pointerType : 'mouse';
  return { id: event.pointerId, kind, phase, samples, contact: Math.max(event.width, event.height) };
}

/** Where a view lies in the window. */
interface Origin {
  readonly left: number;
  readonly top: number;
}

export function sampleOf(event: PointerEvent, { left, top }: Origin): Sample {
  const isPen = event.pointerType === 'pen';
  return {
    x: event.clientX - left,
    y: event.clientY - top,
    // Fingers and mice press evenly, whatever their browser says.
    pressure: isPen ? event.pressure : 1,
    ...(isPen ? leanOf(event) : { tilt: 0, azimuth: 0 }),
    twist: (event.twist * Math.PI) / 180,
    time: event.timeStamp,
  };
}

/** How far a pen leans over, and in which direction. Safari before 18.2 has only the lean along each axis. */
export function leanOf({
  altitudeAngle,
  azimuthAngle,
  tiltX,
  tiltY,
}: Partial<PointerEvent>): Pick<Sample, 'tilt' | 'azimuth'> {
  if (altitudeAngle !== undefined && azimuthAngle !== undefined) {
    return { tilt: Math.PI / 2 - altitudeAngle, azimuth: azimuthAngle };
  }
  const [x, y] = [tiltX!, tiltY!].map((degrees) => Math.tan((degrees * Math.PI) / 180)) as [number, number];
  return { tilt: Math.atan(Math.hypot(x, y)), azimuth: Math.atan2(y, x) };
}
