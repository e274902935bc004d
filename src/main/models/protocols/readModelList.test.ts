/*
 * Checks which listed models are kept, and that differently shaped entries lead to the same facts.
 */
import { expect, it } from 'vitest'
import { readModelList } from './readModelList'

it('leaves out models that are shut down or don’t write text', () => {
  const text = ['TextGeneration', 'VisualQuestionAnswering']
  // Each rejected entry fails for a different reason: status, task types, output modalities,
  // lifecycle, and a name containing embed. Only seed-2-pro passes.
  const models = [
    { id: 'seed-pro-250615', task_type: text, status: 'Shutdown' },
    { id: 'seed-dance', task_type: ['TextToVideo'] },
    { id: 'seed-2-pro', task_type: text },
    { id: 'painter', architecture: { output_modalities: ['image'] } },
    { id: 'old', lifecycle: 'retired' },
    { id: 'text-embedding-v4' },
  ]
  expect(readModelList(models).map(({ name }) => name)).toEqual(['seed-2-pro'])
})

// The first three shapes place the limits 9 and 4 in different fields. A null length counts as
// unknown, not as zero.
it.each([
  [
    {
      context_length: 9,
      top_provider: { max_completion_tokens: 4 },
      architecture: { input_modalities: ['text'] },
    },
    { contextLength: 9, answerLimit: 4, vision: false },
  ],
  [
    {
      token_limits: { context_window: 9, max_output_token_length: 4 },
      modalities: { input_modalities: ['image'] },
    },
    { contextLength: 9, answerLimit: 4, vision: true },
  ],
  [
    { max_input_tokens: 9, max_tokens: 4, capabilities: { image_input: { supported: true } } },
    { contextLength: 9, answerLimit: 4, vision: true },
  ],
  [{ max_model_len: 9 }, { contextLength: 9 }],
  [{ context_length: null }, {}],
])('reads what the service says: %j', (model, facts) => {
  // Facts that weren't found are undefined, which toEqual treats like missing keys.
  expect(readModelList([{ id: 'any', ...model }])).toEqual([{ name: 'any', facts }])
})
