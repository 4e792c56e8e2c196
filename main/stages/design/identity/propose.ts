// Asks an agent for directions, with everything that it has to know of the product.

import type { Tree } from '../../../git'
import { readDocument } from '../../common/documents'
import type { Drive } from '../../common/drive'
import type { EngineChoice } from './engines'
import { type Asked, featuresDoc, type Stage03Memory, shownDirections } from './memory'
import type { PromptInputs } from './prompts'
import { store } from './store'
import { type Proposed, proposeIdentity } from './turn'

/** `other`: what differs from what the user has asked for. */
export async function propose(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  choice: EngineChoice,
  { task: asked, brief, scope, feedback, kit }: Asked,
  other: Pick<PromptInputs, 'current' | 'scope' | 'feedback'> = {},
): Promise<Proposed> {
  const names = [record.spec && 'SPEC.md', record.product && featuresDoc(record)].filter(Boolean)
  if (names.length) drive.say(`Reading ${names.join(' and ')}…`)
  const [spec, product] = await Promise.all([readDocument(record.spec), readDocument(record.product)])
  const task = asked === 'complete' ? 'complete' : 'directions'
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
    ...other,
  })
}
