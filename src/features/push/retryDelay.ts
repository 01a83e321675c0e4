const steps = [1, 2, 4, 8, 16, 30];

/** How long to wait after so many failures, in milliseconds. Not all devices come back at the same moment. */
export const retryDelay = (failures: number) =>
  steps[Math.min(failures, steps.length - 1)]! * 1000 + Math.random() * 500;
