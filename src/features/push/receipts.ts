import { currentUserIdProvider } from '../../account/session/authController.ts';
import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { container } from '../../core/state.ts';
import { isOffline, networkControllerProvider } from '../../data/network.ts';
import { BaseRepository, type ApiFailure } from '../../data/repository.ts';
import type { PushEnvelope } from './envelope.ts';
import { retryDelay } from './retryDelay.ts';

type ReceiptEvent = 'clientReceived' | 'displayed' | 'clicked';

interface Receipt {
  readonly notificationId: string;
  readonly deliveryId: number;
  readonly event: ReceiptEvent;
  readonly clientAt?: string;
}

interface PendingReceipt {
  readonly request: Receipt;
  readonly userId: number;
  readonly failures: number;
}

class ReceiptCalls extends BaseRepository {
  sendReceipt(receipt: Receipt) {
    const parse = (data: unknown) => {
      const accepted = asJsonMap(data)?.accepted;
      if (typeof accepted !== 'boolean') throw new TypeError('回执响应缺少accepted');
      return accepted;
    };
    return this.post('/api/v1/push/deliveries/receipt', parse, receipt);
  }
}

const repository = new ReceiptCalls();

const maxPending = 50;
const maxFailures = 5;
/** Receipts sent over the socket are repeated by HTTP after this time. */
const confirmDelayMs = 1500;

/** Whether a retry is pointless. */
const isFinal = ({ errorKind, code = 0 }: ApiFailure) =>
  ['business', 'parsing', 'cancelled'].includes(errorKind) ||
  (errorKind === 'http' && code >= 400 && code < 500 && code !== 429);

/**
 * Tells the service which messages were received, shown and clicked: at once over the socket, then reliably by HTTP.
 */
class PushReceipts {
  readonly #pending = new Map<string, PendingReceipt>();
  #socket: WebSocket | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isSending = false;

  constructor() {
    container.listen(networkControllerProvider, () => this.#sendAfter(0));
  }

  /** Also sends the pending receipts over the new socket. */
  useSocket(socket: WebSocket): void {
    this.#socket = socket;
    for (const { request } of this.#pending.values()) this.#sendBySocket(request);
    this.#sendAfter(confirmDelayMs);
  }

  /** Ignores messages from the SDK, which has receipts of its own. */
  add({ channel, notificationId, deliveryId }: PushEnvelope, event: ReceiptEvent): void {
    const userId = container.read(currentUserIdProvider);
    if (channel !== 'websocket' || userId === undefined) return;
    const clientAt = event === 'clientReceived' && { clientAt: new Date().toISOString() };
    const request = { notificationId, deliveryId, event, ...clientAt };
    const key = `${event}:${deliveryId}`;
    this.#pending.delete(key);
    this.#pending.set(key, { request, userId, failures: 0 });
    const oldest = this.#pending.keys().next().value;
    if (this.#pending.size > maxPending && oldest !== undefined) this.#pending.delete(oldest);
    this.#sendAfter(this.#sendBySocket(request) ? confirmDelayMs : 0);
  }

  #sendBySocket(request: Receipt): boolean {
    if (this.#socket?.readyState !== WebSocket.OPEN) return false;
    this.#socket.send(JSON.stringify({ op: 'receipt', ...request }));
    return true;
  }

  #sendAfter(delay: number): void {
    if (this.#isSending || this.#pending.size === 0) return;
    if (this.#timer !== undefined && delay > 0) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (!isOffline(container.read(networkControllerProvider))) void this.#sendAll();
    }, delay);
  }

  async #sendAll(): Promise<void> {
    this.#isSending = true;
    let pause = confirmDelayMs;
    for (const [key, receipt] of this.#pending) {
      if (this.#pending.get(key) !== receipt) continue;
      // Drop receipts of the previous account.
      const isOwn = receipt.userId === container.read(currentUserIdProvider);
      const result = isOwn ? await repository.sendReceipt(receipt.request) : undefined;
      if (this.#pending.get(key) !== receipt) continue;
      if (!result || result.success || isFinal(result) || receipt.failures >= maxFailures) {
        this.#pending.delete(key);
        if (result && !(result.success && result.data)) {
          AppLogger.warning(`[前台推送回执][PushReceipts] 服务端未接受回执，不再重试，回执=${key}`);
        }
        continue;
      }
      this.#pending.set(key, { ...receipt, failures: receipt.failures + 1 });
      pause = retryDelay(receipt.failures);
      break;
    }
    this.#isSending = false;
    this.#sendAfter(pause);
  }
}

export const pushReceipts = new PushReceipts();
