import type { KeyboardEvent } from 'react';
import { clamp } from '../core/pixels/geometry.ts';

export interface SliderValue {
  readonly label: string;
  /** The value in words. */
  readonly text: string;
  readonly value: number;
  readonly range: readonly [least: number, most: number];
  /** The smallest change that shows. */
  readonly step: number;
  /** The power by which the value grows along the slider. */
  readonly curve?: number;
  /** With every move. */
  readonly onChange: (value: number) => void;
  /** Once the value has come to rest. */
  readonly onChangeEnd: () => void;
}

/** A finger moves a value by only a part of its way, which makes small steps easy. */
export const damping = 0.55;

/** What all sliders have in common, however they look and are held. Places on them go from 0 to 1. */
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
    /** For the element that is the slider. */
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
