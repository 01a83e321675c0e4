import type { Crew } from './crew.ts';
import type { PointerInput, Sample } from './pointers.ts';
import type { Frame } from './viewport.ts';

export interface Hover {
  readonly isActive: boolean;
  readonly x: number;
  readonly y: number;
  readonly azimuth: number;
}

/** A canvas in the page that the engine's worker draws on, and the pointers that touch it. */
export class CanvasView {
  readonly #element: HTMLElement;
  readonly #crew: Crew;
  readonly #hovered: (hover: Hover) => void;
  readonly #resizes: ResizeObserver;
  #canvas: HTMLCanvasElement;
  #leftReserve: number;

  constructor(element: HTMLElement, leftReserve: number, crew: Crew, hovered: (hover: Hover) => void) {
    this.#element = element;
    this.#leftReserve = leftReserve;
    this.#crew = crew;
    this.#hovered = hovered;
    this.#canvas = this.#makeCanvas();
    this.#resizes = new ResizeObserver(() => this.#crew.tell('view', 'resize', this.frame));
    this.#resizes.observe(element);
    document.addEventListener('visibilitychange', this.#renew);
  }

  get frame(): Frame {
    const { clientWidth, clientHeight } = this.#element;
    return {
      width: Math.max(1, clientWidth),
      height: Math.max(1, clientHeight),
      pixelRatio: devicePixelRatio,
      leftReserve: this.#leftReserve,
    };
  }

  /** In the window. */
  get origin(): DOMRect {
    return this.#canvas.getBoundingClientRect();
  }

  setLeftReserve(width: number): void {
    this.#leftReserve = width;
    this.#crew.tell('view', 'resize', this.frame);
  }

  /** A canvas belongs to one worker for ever, so a new worker gets a new one. */
  restart(): void {
    this.#canvas.remove();
    this.#canvas = this.#makeCanvas();
  }

  detach(): void {
    this.#resizes.disconnect();
    document.removeEventListener('visibilitychange', this.#renew);
    this.#canvas.remove();
    this.#crew.tell('view', 'detach');
  }

  /** Browsers may empty the canvases of hidden pages. */
  readonly #renew = (): void => {
    if (document.visibilityState === 'visible') this.#crew.tell('view', 'renew');
  };

  #makeCanvas(): HTMLCanvasElement {
    const canvas = document.createElement('canvas');
    Object.assign(canvas.style, { display: 'block', width: '100%', height: '100%', touchAction: 'none' });
    canvas.addEventListener('pointerdown', (event) => {
      if (event.pointerType === 'mouse' && event.button !== 0) return;
      canvas.setPointerCapture(event.pointerId);
      this.#point(event, 'down');
    });
    canvas.addEventListener('pointermove', (event) => {
      if (event.buttons > 0) this.#point(event, 'move');
      else this.#hover(event, true);
    });
    canvas.addEventListener('pointerup', (event) => this.#point(event, 'up'));
    canvas.addEventListener('pointercancel', (event) => this.#point(event, 'cancel'));
    canvas.addEventListener('pointerleave', (event) => this.#hover(event, false));
    canvas.addEventListener('contextmenu', (event) => event.preventDefault());
    canvas.addEventListener('wheel', (event) => this.#wheel(event), { passive: false });
    this.#element.append(canvas);
    this.#crew.tell('view', 'attach', canvas.transferControlToOffscreen(), this.frame);
    return canvas;
  }

  #point(event: PointerEvent, phase: PointerInput['phase']): void {
    const { left, top } = this.origin;
    const coalesced = phase === 'move' ? event.getCoalescedEvents() : [];
    const samples = (coalesced.length > 0 ? coalesced : [event]).map((part) => sampleOf(part, left, top));
    const kind = event.pointerType === 'pen' || event.pointerType === 'touch' ? event.pointerType : 'mouse';
    this.#crew.tell('view', 'point', { id: event.pointerId, kind, phase, samples });
  }

  #hover(event: PointerEvent, isActive: boolean): void {
    if (event.pointerType !== 'pen') return;
    const { left, top } = this.origin;
    const { x, y, azimuth } = sampleOf(event, left, top);
    this.#hovered({ isActive, x, y, azimuth });
  }

  /** Trackpads pinch with the control key held, and move without. */
  #wheel(event: WheelEvent): void {
    event.preventDefault();
    const { left, top } = this.origin;
    const from = { x: event.clientX - left, y: event.clientY - top };
    if (event.ctrlKey) this.#crew.tell('view', 'move', from, from, Math.exp(-event.deltaY / 100), 0);
    else {
      const to = { x: from.x - event.deltaX, y: from.y - event.deltaY };
      this.#crew.tell('view', 'move', from, to, 1, 0);
    }
  }
}

function sampleOf(event: PointerEvent, left: number, top: number): Sample {
  const isPen = event.pointerType === 'pen';
  return {
    x: event.clientX - left,
    y: event.clientY - top,
    // Fingers and mice press evenly, whatever their browser says.
    pressure: isPen ? event.pressure : 1,
    tilt: isPen ? Math.PI / 2 - event.altitudeAngle : 0,
    azimuth: isPen ? event.azimuthAngle : 0,
    twist: (event.twist * Math.PI) / 180,
    time: event.timeStamp,
  };
}
