import { dequal } from 'dequal';

/** Value equality of plain data; the one test that the whole app uses. */
export const isEqual: (a: unknown, b: unknown) => boolean = dequal;
