const steps = [1, 2, 4, 8, 16, 30];

/** In milliseconds. The random part prevents all devices from reconnecting at the same moment. */
export const retryDelay = (failures: number) =>
  steps[Math.min(failures, steps.length - 1)]! * 1000 + Math.random() * 500;
