// All that the screens and the rest of the application can ask of stage 06.

import type { StageDriver } from '../../../pipeline'
import { store } from '../phases/store'
import { approvePhase } from './approve'
import { begin, pause, retry, setOptions, start, state, stop, taskLog } from './control'
import { earlier } from './earlier'
import { fixPullRequest, refreshChecks, rerunChecks } from './pull-request'
import { send } from './send'
import { skip } from './skip'
import { leaveOutFiles, takeFiles, usersFiles } from './users-files'

/**
 * The driver's members are spread first, so an operation of the same name below would replace one
 * of them. With satisfies the object is checked against StageDriver and keeps its own, wider set
 * of methods.
 */
export const stage06 = {
  ...store.driver,
  state,
  begin,
  start,
  pause,
  stop,
  retry,
  skip,
  send,
  setOptions,
  taskLog,
  earlier,
  approvePhase,
  // The mark comes second here but last in approvePhase. Without options, all three fields are
  // passed on as undefined.
  approveShown: (projectId, mark, { phase, note, continueNext } = {}) =>
    approvePhase(projectId, { phase, note, continueNext }, mark),
  refreshChecks,
  rerunChecks,
  fixPullRequest,
  usersFiles,
  takeFiles,
  leaveOutFiles,
} satisfies StageDriver<'implementation'>
