import { inject, vi } from 'vitest';
import { sendRequest } from './http.ts';
import { applyAccessToken, clearAccessToken } from './accessToken.ts';
import { storeApiBaseUrl } from './server.ts';

/*
 * For tests that need the service: importing this file points the app at the one that runs for the tests. Sign in as a
 * new user in each test, so that it finds nothing that other tests have left.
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

/** Creates an account and sends further API requests as its user. */
export async function signInForTest(): Promise<TestAccount> {
  clearAccessToken();
  const account = await createTestAccount();
  applyAccessToken(account.accessToken);
  return account;
}

/** Makes matching requests fail, before they are sent or after the service has answered. Returns their URLs. */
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
