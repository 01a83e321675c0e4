import type { Tokens } from '../service/sessions.ts';
import type { Ticket } from '../service/uploads.ts';

/** A device that calls the service's API. */
export class TestDevice {
  readonly origin: string;
  readonly #headers: Record<string, string>;
  readonly deviceId = crypto.randomUUID();
  tokens: Tokens | undefined;

  constructor(origin: string, kind: 'android-phone' | 'android-pad' = 'android-phone', address?: string) {
    this.origin = origin;
    this.#headers = {
      'X-Device-Id': this.deviceId,
      'X-Client-Platform': kind,
      ...(address && { 'X-Forwarded-For': address }),
    };
  }

  /** Resolves to the answer's data, or to its error code. */
  async call(path: string, body?: object, accessToken = this.tokens?.accessToken): Promise<unknown> {
    const { code, data } = await this.ask(path, body, accessToken);
    return code === 0 ? data : code;
  }

  async ask(
    path: string,
    body?: object,
    accessToken = this.tokens?.accessToken,
    method = body ? 'POST' : 'GET',
  ): Promise<{ readonly code: number; readonly message: string; readonly data: unknown }> {
    const response = await this.send(path, method, body, accessToken);
    return (await response.json()) as { code: number; message: string; data: unknown };
  }

  /** Resolves to the raw response, for answers without the usual envelope. */
  send(
    path: string,
    method = 'GET',
    body?: object,
    accessToken = this.tokens?.accessToken,
  ): Promise<Response> {
    return fetch(`${this.origin}/api/v1${path}`, {
      method,
      headers: { ...this.#headers, ...(accessToken && { Authorization: `Bearer ${accessToken}` }) },
      ...(body && { body: JSON.stringify(body) }),
    });
  }

  /** Uploads a file, and resolves to its address. `kind` is the folder, such as "works". */
  async upload(kind: string, contentType: string, file: BodyInit): Promise<string> {
    const ticket = (await this.call(`/community/${kind}/upload-url`, { contentType })) as Ticket;
    await fetch(ticket.uploadUrl, { method: 'PUT', body: file });
    return ticket.fileUrl;
  }

  /** Signs in to a new account, or to another device's account. */
  async signIn(other?: { readonly id: number }): Promise<{ readonly id: number }> {
    const account = (await this.call('/test/accounts', { id: other?.id })) as Tokens & { id: number };
    this.tokens = account;
    return account;
  }

  renew(refreshToken = this.tokens!.refreshToken): Promise<unknown> {
    return this.call('/test/renewals', { refreshToken });
  }

  who(accessToken?: string): Promise<unknown> {
    return this.call('/test/who', undefined, accessToken);
  }
}
