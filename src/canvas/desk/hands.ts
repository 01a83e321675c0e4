import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';
import { panelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { currentLayout } from '../../ui/theme.ts';
import { Panels } from './panels.ts';
import type { TakenRoom } from './placeDocument.ts';

interface Hands {
  /** The tool that the next touch of the canvas works with. */
  readonly tool: string;
  /** One that is taken up in between, such as the eyedropper; the tool stays in the other hand. */
  readonly aid: string | undefined;
  readonly panels: Panels;
  readonly taken: TakenRoom;
}

/** What fails must not keep anybody from another tool, or from leaving. */
async function attempt(act: () => Promise<unknown>): Promise<void> {
  try {
    await act();
  } catch (error) {
    AppLogger.error('[画布][HandController] 操作未完成', error);
  }
}

/** Which tools the person has in hand, and which panels are open. */
export class HandController extends Controller<Hands> {
  /** Ends what the tool in hand has begun. */
  #end: (() => unknown) | undefined;
  /** What was asked for and is still being done. */
  #work: Promise<unknown> = Promise.resolve();

  override build(): Hands {
    return { tool: 'brush', aid: undefined, panels: Panels.none, taken: { left: 0, right: 0 } };
  }

  /** Takes up a tool, and closes all panels. `end` is called when another one takes its place or the canvas closes. */
  take(tool: string, end?: () => unknown): void {
    void this.finish();
    this.#end = end;
    this.state = { ...this.state, tool, aid: undefined, panels: { ...this.state.panels, open: [] } };
  }

  /** Puts a tool away; it may have gone before. What was done in a panel may have ended it, so panels stay. */
  putAway(tool: string): void {
    if (this.state.tool !== tool) return;
    void this.finish();
    this.state = { ...this.state, tool: 'brush', aid: undefined };
  }

  /** Does one thing after the other, each for as long as it takes. The canvas doesn't close before. */
  work(act: () => Promise<unknown>): void {
    this.#work = this.#work.then(() => attempt(act));
  }

  /** Ends what the tool in hand has begun, and waits for all that is being done. */
  async finish(): Promise<void> {
    const end = this.#end;
    this.#end = undefined;
    if (end) await attempt(async () => end());
    await this.#work;
  }

  /** For as long as it is needed; without a name, all goes on as before. */
  borrow(aid: string | undefined): void {
    if (aid !== this.state.aid) this.state = { ...this.state, aid };
  }

  /** For as long as a key is held. */
  hold(aid: string, isHeld: boolean): void {
    if (isHeld) this.borrow(aid);
    else if (this.state.aid === aid) this.borrow(undefined);
  }

  togglePanel(name: string): void {
    this.#show(Panels.toggle(this.#panels, name));
  }

  togglePinned(name: string): void {
    this.#show(Panels.togglePinned(this.#panels, name));
  }

  closePanel(name: string): void {
    this.#show(Panels.close(this.#panels, name));
  }

  /** Pinned ones stay. */
  closePanels(): void {
    this.#show(Panels.closeUnpinned(this.#panels));
  }

  setTaken(taken: Partial<TakenRoom>): void {
    this.state = { ...this.state, taken: { ...this.state.taken, ...taken } };
  }

  get #panels(): Panels {
    const { panels } = this.state;
    return panelsAreSheets(currentLayout()) ? Panels.asSheets(panels) : panels;
  }

  #show(panels: Panels): void {
    this.state = { ...this.state, panels };
  }
}
