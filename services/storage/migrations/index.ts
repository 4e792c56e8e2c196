// All changes that the tables have been through. A new one gets the next number and stands last.

import type { Migration } from '../records'
import { house } from './001-house'
import { accounts } from './002-accounts'
import { pipeline } from './003-pipeline'
import { team } from './004-team'
import { delivery } from './005-delivery'
import { drives } from './006-drives'
import { projectSource } from './007-project-source'
import { installationKeys } from './008-installation-keys'
import { polls } from './009-polls'
import { requests } from './010-requests'
import { passing } from './011-passing'
import { pieces } from './012-pieces'
import { projectLists } from './013-project-lists'
import { givenWork } from './014-given-work'
import { answeredWords } from './015-answered-words'
import { begunIterations } from './016-begun-iterations'
import { passwords } from './017-passwords'
import { toldInWords } from './018-told-in-words'
import { givenUpFeatures } from './019-given-up-features'
import { hoursByIteration } from './020-hours-by-iteration'
import { whoseTurn } from './021-whose-turn'
import { calledReleases } from './022-called-releases'
import { approvedCommits } from './023-approved-commits'
import { featureLists } from './024-feature-lists'
import { seenLines } from './025-seen-lines'
import { liveFeatures } from './026-live-features'
import { takenOutById } from './027-taken-out-by-id'
import { endsOfDeployments } from './028-ends-of-deployments'

/** In the order of their numbers, without gaps. */
export const MIGRATIONS: readonly Migration[] = [
  house,
  accounts,
  pipeline,
  team,
  delivery,
  drives,
  projectSource,
  installationKeys,
  polls,
  requests,
  passing,
  pieces,
  projectLists,
  givenWork,
  answeredWords,
  begunIterations,
  passwords,
  toldInWords,
  givenUpFeatures,
  hoursByIteration,
  whoseTurn,
  calledReleases,
  approvedCommits,
  featureLists,
  seenLines,
  liveFeatures,
  takenOutById,
  endsOfDeployments,
]
