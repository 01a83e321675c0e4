/** Repeats an action at an interval, in milliseconds, until the service closes. */
export type Every = (interval: number, action: () => void) => void;
