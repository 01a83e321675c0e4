import { currentUserIdProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller, controllerProvider } from '../../core/state.ts';
import type { PushEnvelope } from './envelope.ts';
import { isForegroundProvider } from '../../core/foreground.ts';

const displayMs = 4000;

type DismissReason = 'replaced' | 'expired' | 'timeout' | 'click' | 'swipe';

const hasExpired = ({ expire }: PushEnvelope) => expire !== undefined && expire <= Date.now();

const propertiesOf = ({ notificationId, deliveryId, eventId, type }: PushEnvelope) => ({
  notification_id: notificationId,
  delivery_id: deliveryId,
  event_id: eventId,
  type,
});

/** Shows one banner at a time. A new one replaces the current one. */
class PushQueueController extends Controller<PushEnvelope | undefined> {
  #timer: ReturnType<typeof setTimeout> | undefined;
  #startedAt = 0;
  #remainingMs = displayMs;
  #isShown = false;
  #isPaused = false;

  override build(): PushEnvelope | undefined {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(() => clearTimeout(this.#timer));
    // Pauses in the background, so that people still see the banner when they come back.
    ref.listen(isForegroundProvider, (isForeground) => {
      if (!this.state) return;
      if (isForeground) this.resume(this.state);
      else this.pause(this.state);
    });
    return undefined;
  }

  /** The caller must make sure that the message hasn't been shown before. */
  enqueue(envelope: PushEnvelope): void {
    if (hasExpired(envelope)) {
      AppLogger.debug(
        `[顶部Push][PushQueueController.enqueue] 丢弃已过期消息，通知ID: ${envelope.notificationId}`,
      );
      return;
    }
    if (this.state) this.dismiss(this.state, 'replaced');
    this.state = envelope;
  }

  /** Called when the banner is visible. Starts its countdown. */
  markShown(envelope: PushEnvelope): boolean {
    if (this.state !== envelope || this.#isShown) return false;
    this.#isShown = true;
    TrackingService.track('top_push_show', propertiesOf(envelope));
    this.#countDown(envelope);
    return true;
  }

  pause(envelope: PushEnvelope): void {
    if (this.state !== envelope || this.#isPaused) return;
    this.#isPaused = true;
    clearTimeout(this.#timer);
    if (this.#isShown) this.#remainingMs = Math.max(0, this.#remainingMs - (Date.now() - this.#startedAt));
  }

  resume(envelope: PushEnvelope): void {
    if (this.state !== envelope || !this.#isPaused) return;
    this.#isPaused = false;
    if (this.#isShown) this.#countDown(envelope);
  }

  markClicked(envelope: PushEnvelope): void {
    if (this.dismiss(envelope, 'click')) TrackingService.track('top_push_click', propertiesOf(envelope));
  }

  /** Returns false if the banner has gone already. */
  dismiss(envelope: PushEnvelope, reason: DismissReason): boolean {
    if (this.state !== envelope) return false;
    clearTimeout(this.#timer);
    this.#remainingMs = displayMs;
    this.#isShown = false;
    this.#isPaused = false;
    this.state = undefined;
    AppLogger.debug(
      `[顶部Push][PushQueueController.dismiss] 通知结束，通知ID: ${envelope.notificationId}，投递ID: ${envelope.deliveryId}，原因: ${reason}`,
    );
    return true;
  }

  #countDown(envelope: PushEnvelope): void {
    if (this.#isPaused) return;
    const { expire = Infinity } = envelope;
    this.#startedAt = Date.now();
    this.#timer = setTimeout(
      () => this.dismiss(envelope, hasExpired(envelope) ? 'expired' : 'timeout'),
      Math.min(this.#remainingMs, expire - this.#startedAt),
    );
  }
}

export const pushQueueControllerProvider = controllerProvider(
  'pushQueueControllerProvider',
  () => new PushQueueController(),
);
