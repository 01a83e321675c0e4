import { HostError, missingHandler } from '../../../src/core/host/channel.ts';
import { legacyEngine } from '../../../src/core/host/engine/legacy.ts';
import { enginePlugin } from '../../../src/core/host/engine/plugin.ts';
import { engineViewport } from '../../../src/core/host/engine/viewport.ts';
import type { AppLink } from './appLink.ts';
import { legacyAnswers } from './legacyAnswers.ts';
import { pluginAnswers } from './pluginAnswers.ts';
import { viewportAnswers } from './viewportAnswers.ts';

export function answersTo(link: AppLink) {
  const channels: Readonly<Record<string, object>> = {
    [enginePlugin.name]: pluginAnswers(link),
    [legacyEngine.name]: legacyAnswers(link),
    [engineViewport.name]: viewportAnswers(link),
  };
  return async (channel: string, method: string, argument: unknown): Promise<unknown> => {
    const answers = channels[channel] as Record<string, (argument: unknown) => unknown> | undefined;
    const answer = answers?.[method];
    if (!answer) throw new HostError(missingHandler, `The engine has no ${channel}/${method}`);
    return answer(argument);
  };
}
