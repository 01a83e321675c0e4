/** Lists panels by the names of their tools. */
export interface Panels {
  readonly open: readonly string[];
  /** These stay open when another panel opens. */
  readonly pinned: readonly string[];
}

export const Panels = {
  none: { open: [], pinned: [] } as Panels,

  hasUnpinned: ({ open, pinned }: Panels): boolean => open.some((name) => !pinned.includes(name)),

  /** On phones, only one panel fits, and it can't be pinned. */
  asSheets: ({ open }: Panels): Panels => ({ open: open.slice(-1), pinned: [] }),

  /** A panel that opens closes those that aren't pinned. */
  toggle(panels: Panels, name: string): Panels {
    if (panels.open.includes(name)) return Panels.close(panels, name);
    const { open, pinned } = Panels.closeUnpinned(panels);
    return { open: [...open, name], pinned };
  },

  close: ({ open, pinned }: Panels, name: string): Panels => ({
    open: open.filter((other) => other !== name),
    pinned,
  }),

  closeUnpinned: ({ open, pinned }: Panels): Panels => ({
    open: open.filter((name) => pinned.includes(name)),
    pinned,
  }),

  togglePinned: ({ open, pinned }: Panels, name: string): Panels => ({
    open,
    pinned: pinned.includes(name) ? pinned.filter((other) => other !== name) : [...pinned, name],
  }),
};
