import { expect, it } from 'vitest';
import { codeLoader } from './onDemand.tsx';

it('starts the app anew for missing code, but not again and again', async () => {
  sessionStorage.setItem('zenvo.started_anew_at', String(Date.now() - 60_000));
  const load = codeLoader(() => Promise.reject(new Error('gone')));
  // A reload would end this test.
  for (let time = 0; time < 4; time += 1) await expect(load()).rejects.toThrow('gone');
});
