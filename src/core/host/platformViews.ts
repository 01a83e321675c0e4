import { app } from './channel.ts';

/** Parts of the screen that the host draws itself, each inside an element of the page. */
export type PlatformViewMethods = {
  /** Answers the view's id. */
  create: (view: {
    readonly type: string;
    readonly element: HTMLElement;
    readonly creationParams: Readonly<Record<string, unknown>>;
  }) => Promise<number>;
  dispose: (viewId: number) => void;
};

export const platformViews = app.channel<PlatformViewMethods>('platform_views');
