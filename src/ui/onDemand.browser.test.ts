import { expect, it } from 'vitest';
import { codeLoader } from './onDemand.tsx';

it('reloads the app if code is missing, but not again and again', async () => {
  sessionStorage.setItem('zenvo.started_anew_at', String(Date.now() - 60_000));
  const load = codeLoader(() => Promise.reject(new Error('gone')));
  // Keeps the app from reloading, which would end this test.
  for (let time = 0; time < 4; time += 1) await expect(load()).rejects.toThrow('gone');
});
