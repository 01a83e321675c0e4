import type { KeyboardEvent } from 'react';
import { clamp } from '../core/pixels/geometry.ts';

export interface SliderValue {
  readonly label: string;
  /** The value as text. */
  readonly text: string;
  readonly value: number;
  readonly range: readonly [least: number, most: number];
  /** The change by one key press. */
  readonly step: number;
  /** The exponent between position and value. Above 1, small values get more room. */
  readonly curve?: number;
  /** Called with every movement. */
  readonly onChange: (value: number) => void;
  /** Called at the end of the gesture. */
  readonly onChangeEnd: () => void;
}

/** The value moves less than the finger, which makes small steps easier. */
export const damping = 0.55;

/** The logic of every slider, without its look and gestures. Places are from 0 to 1. */
export function sliderOf({
  label,
  text,
  value,
  range: [least, most],
  step,
  curve = 1,
  onChange,
  onChangeEnd,
}: SliderValue) {
  const span = most - least;
  const set = (next: number) => onChange(clamp(next, least, most));
  return {
    place: span > 0 ? clamp((value - least) / span, 0, 1) ** (1 / curve) : 0,
    set,
    setPlace: (place: number) => set(least + clamp(place, 0, 1) ** curve * span),
    /** For the slider's element. */
    props: {
      role: 'slider',
      tabIndex: 0,
      'aria-label': label,
      'aria-valuemin': least,
      'aria-valuemax': most,
      'aria-valuenow': value,
      'aria-valuetext': text,
      onKeyDown(event: KeyboardEvent) {
        const direction = { ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1 }[event.key];
        if (!direction) return;
        event.preventDefault();
        set(value + direction * step);
        onChangeEnd();
      },
    },
  };
}
