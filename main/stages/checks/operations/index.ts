// All operations of the testing stage that the screens and the rest of the application can call.

import type { StageDriver } from '../../../pipeline'
import { ready } from '../repository/ready'
import { store } from '../store'
import { approve } from './approve'
import { begin, cancel, rerun, resume, start, state } from './control'
import { dismiss, dismissMany } from './dismiss'
import { createFixTasks, fix, stopFix } from './fix'
import { pickFiles } from './pick-files'
import { checkLog, reveal, share } from './show'

export const stage07 = {
  ...store.driver,
  state,
  begin,
  ready,
  start,
  resume,
  rerun,
  cancel,
  dismiss,
  dismissMany,
  fix,
  createFixTasks,
  stopFix,
  pickFiles,
  approve,
  approveShown: (projectId, mark, { note } = {}) => approve(projectId, note ?? null, mark),
  checkLog,
  share,
  reveal,
} satisfies StageDriver<'testing'>
