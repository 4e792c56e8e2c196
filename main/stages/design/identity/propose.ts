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
  r: Stage03Memory,
  drive: Drive,
  tree: Tree,
  choice: EngineChoice,
  { task: asked, brief, scope, feedback, kit }: Asked,
  other: Pick<PromptInputs, 'current' | 'scope' | 'feedback'> = {},
): Promise<Proposed> {
  const names = [r.spec && 'SPEC.md', r.product && featuresDoc(r)].filter(Boolean)
  if (names.length) drive.say(`Reading ${names.join(' and ')}…`)
  const [spec, product] = await Promise.all([readDocument(r.spec), readDocument(r.product)])
  const task = asked === 'complete' ? 'complete' : 'directions'
  return proposeIdentity(store, r, drive, tree, choice, {
    brief,
    spec,
    product,
    current: shownDirections(r),
    scope: task === 'directions' ? scope : null,
    feedback,
    kit,
    task,
    featuresDoc: featuresDoc(r),
    ...other,
  })
}
