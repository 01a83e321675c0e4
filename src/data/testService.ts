import { inject, vi } from 'vitest';
import { sendRequest } from './http.ts';
import { applyAccessToken, clearAccessToken } from './accessToken.ts';
import { storeApiBaseUrl } from './server.ts';

/*
 * For tests of whatever talks to the service: importing this file points the app at the one that runs for the
 * tests. Sign in as somebody new in each test, who finds nothing that others have left.
 */

storeApiBaseUrl(inject('serviceUrl'));

export interface TestAccount {
  readonly id: number;
  readonly accessToken: string;
  readonly refreshToken: string;
}

export async function createTestAccount(): Promise<TestAccount> {
  const request = { method: 'POST', path: '/api/v1/test/accounts', body: {} } as const;
  return (await sendRequest(request)) as TestAccount;
}

/** Has the API's requests sent as somebody new. */
export async function signInForTest(): Promise<TestAccount> {
  clearAccessToken();
  const account = await createTestAccount();
  applyAccessToken(account.accessToken);
  return account;
}

/** Has requests fail after the service has answered them, or before they leave. Answers which were tried. */
export function breakRequests(broken: string, path: RegExp, isAnswerLost: boolean): readonly string[] {
  const tried: string[] = [];
  class BrokenRequest extends XMLHttpRequest {
    #isBroken = false;

    override open(method: string, url: string): void {
      this.#isBroken = method === broken && path.test(url);
      if (this.#isBroken) {
        tried.push(url);
        this.addEventListener('load', (event) => this.#fail(event));
      }
      super.open(method, url, true);
    }

    override send(body?: XMLHttpRequestBodyInit | null): void {
      if (this.#isBroken && !isAnswerLost) this.#fail();
      else super.send(body);
    }

    #fail(event?: Event): void {
      event?.stopImmediatePropagation();
      this.dispatchEvent(new ProgressEvent('error'));
    }
  }
  vi.stubGlobal('XMLHttpRequest', BrokenRequest);
  return tried;
}
