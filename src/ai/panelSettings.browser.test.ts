import { beforeEach, expect, test } from 'vitest';
import { signInNewPerson } from '../account/testPerson.ts';
import { container } from '../core/state.ts';
import '../data/testService.ts';
import { readAiState, saveAiState } from './aiState.ts';
import { effectivePrompt, panelSettingsProvider, strengthOf } from './panelSettings.ts';

beforeEach(() => signInNewPerson());

test.each([
  // If a workflow no longer exists, its replacement gets the prompt.
  [{ selectedWorkflowId: 'gone', workflowPromptMap: { gone: '雨夜' } }, 'clean-lines', '雨夜'],
  // Another workflow keeps its own default prompt.
  [{ selectedWorkflowId: 'manga', workflowPromptMap: { 'ref-dev': '三视图' } }, 'manga', '黑白网点'],
  [{ selectedWorkflowId: 'manga', prompt: '粗线条' }, 'manga', '粗线条'],
])('restores the settings of a canvas from %j', async (stored, selectedId, prompt) => {
  const canvasId = `test_${crypto.randomUUID()}`;
  await saveAiState(
    canvasId,
    readAiState({ ...stored, workflowRedrawMap: { [selectedId]: '1.7', x: null } }),
  );
  const provider = panelSettingsProvider(canvasId);
  const stop = container.listen(provider, () => undefined);
  await container.controller(provider).load({ width: 300, height: 200 });
  const settings = container.read(provider);
  expect([settings.selectedId, effectivePrompt(settings)]).toEqual([selectedId, prompt]);
  // The service refuses larger values.
  expect(strengthOf(settings)).toBe(1);
  stop();
});
