// A coding agent compares the code with what was to be built.

import { CHECK_NAME } from '../../../build/findings/check-names'
import type { CheckDefinition } from '../../records'

export const llmReview: CheckDefinition = {
  key: 'llm_review',
  name: CHECK_NAME.llm_review,
  toolId: 'claude_code',
  tool: (_, agent) => agent,
  queued: (_, featuresDoc) => `vs ${featuresDoc}`,
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
