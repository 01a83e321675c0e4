export type PanelName = 'color' | 'brushes' | 'layers';

/** Which panels of tools are open above a canvas. */
export interface Panels {
  readonly open: readonly PanelName[];
  /** They stay until they are closed themselves. */
  readonly pinned: readonly PanelName[];
}

export const Panels = {
  none: { open: [], pinned: [] } as Panels,

  hasUnpinned: ({ open, pinned }: Panels): boolean => open.some((name) => !pinned.includes(name)),

  /** A panel that opens takes the place of those that aren't pinned. */
  toggle(panels: Panels, name: PanelName): Panels {
    if (panels.open.includes(name)) return Panels.close(panels, name);
    const { open, pinned } = Panels.closeUnpinned(panels);
    return { open: [...open, name], pinned };
  },

  close: ({ open, pinned }: Panels, name: PanelName): Panels => ({
    open: open.filter((other) => other !== name),
    pinned,
  }),

  closeUnpinned: ({ open, pinned }: Panels): Panels => ({
    open: open.filter((name) => pinned.includes(name)),
    pinned,
  }),

  togglePinned: ({ open, pinned }: Panels, name: PanelName): Panels => ({
    open,
    pinned: pinned.includes(name) ? pinned.filter((other) => other !== name) : [...pinned, name],
  }),
};
