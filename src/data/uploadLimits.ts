/** Larger pictures are shrunk before their upload. Animated ones then stand still. */
export const maxUntouchedBytes = 1024 ** 2;
