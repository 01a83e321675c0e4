import { AppEvent } from '../../core/events.ts';
import { Controller, controllerProvider } from '../../core/state.ts';

/* What other screens hear and show of a post that somebody is publishing. */

/** The post on its way to the service, or the one that has just arrived. */
export interface PublishTask {
  readonly title: string;
  /** Its first picture: an address, or the path of a file on the device. */
  readonly cover: string | undefined;
  readonly status: 'uploading' | 'publishing' | 'success' | 'failed';
  /** From 0 to 1. */
  readonly progress: number;
  readonly uploadedCount: number;
  readonly imageCount: number;
  readonly retry: () => unknown;
}

class PublishTaskManager extends Controller<PublishTask | undefined> {
  override build(): PublishTask | undefined {
    return undefined;
  }

  show(task: PublishTask | undefined): void {
    this.state = task;
  }
}

export const publishTaskManagerProvider = controllerProvider(
  'publishTaskManagerProvider',
  () => new PublishTaskManager(),
);

/** The service has a work of the signed-in person: a new one, or changes to one. */
export const workPublished = new AppEvent<{
  readonly workId: number;
  readonly publishedAt: Date;
  readonly isEdit: boolean;
}>('WorkPublishedEvent');

/** What the service has of a work may have changed: lists that show it ask again. */
export const workSyncRequested = new AppEvent<{ readonly workId: number }>('WorkSyncRequestedEvent');

/** A post has been handed in: the home page shows the latest works, where it will appear. */
export const latestFeedRequested = new AppEvent('LatestFeedRequestedEvent');
