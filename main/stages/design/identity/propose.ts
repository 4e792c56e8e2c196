// Asks an agent for directions, with everything that it has to know of the product.

import type { Tree } from '../../../git'
import { readDocument } from '../../common/documents'
import type { Drive } from '../../common/drive'
import type { EngineChoice } from './engines'
import { featuresDoc, type IdentityInputs, type Stage03Memory, shownDirections } from './memory'
import type { PromptInputs } from './prompts'
import { store } from './store'
import { type Proposed, proposeIdentity } from './turn'

/** `overrides` take the place of what the user has asked for, as when only one mark is missing. */
export async function propose(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  choice: EngineChoice,
  { task: requestedTask, brief, scope, feedback, kit }: IdentityInputs,
  overrides: Pick<PromptInputs, 'current' | 'scope' | 'feedback'> = {},
): Promise<Proposed> {
  const documentNames = [record.spec && 'SPEC.md', record.product && featuresDoc(record)].filter(Boolean)
  if (documentNames.length) drive.say(`Reading ${documentNames.join(' and ')}…`)
  const [spec, product] = await Promise.all([readDocument(record.spec), readDocument(record.product)])

  const task = requestedTask === 'complete' ? 'complete' : 'directions'
  return proposeIdentity(store, record, drive, tree, choice, {
    brief,
    spec,
    product,
    current: shownDirections(record),
    scope: task === 'directions' ? scope : null,
    feedback,
    kit,
    task,
    featuresDoc: featuresDoc(record),
    ...overrides,
  })
}
