import { expect, test, vi } from 'vitest';
import { container } from '../core/state.ts';
import { sendRequest } from './http.ts';
import { isCutOff, networkControllerProvider, whenReachable } from './network.ts';
import { breakRequests } from './testService.ts';

test('the end of an outage of the service is noticed without a tap', async () => {
  breakRequests('GET', /works/, false);
  await expect(sendRequest({ method: 'GET', path: '/api/v1/community/works/latest' })).rejects.toThrow();
  expect(isCutOff(container.read(networkControllerProvider))).toBe(true);
  await whenReachable();
  vi.unstubAllGlobals();
});
