import { dequal } from 'dequal';

/** Deep equality of plain data. The whole app uses this function. */
export const isEqual: (a: unknown, b: unknown) => boolean = dequal;
