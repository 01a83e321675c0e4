/** Larger pictures are shrunk before their upload. Animated ones lose their animation. */
export const maxUntouchedBytes = 1024 ** 2;
