// Stage 09, as the screens and the rest of the application ask it.

import { fail } from '../../../core/result'
import type { StageDriver } from '../../../pipeline'
import { store } from '../store'
import { approve } from './approve'
import { begin, cancel, start, state } from './control'
import { ignore, setTestAccount } from './review'
import { downloadReport, reveal, screenshot } from './show'

const notYet = async () => fail('invalid_state', 'Nothing is fixed automatically yet.')

export const stage09 = {
  ...store.driver,
  state,
  begin,
  start,
  cancel,
  approve,
  approveShown: (projectId, mark, { note } = {}) => approve(projectId, note ?? null, mark),
  screenshot,
  downloadReport,
  reveal,
  ignore,
  setTestAccount,
  setAutoFix: notYet,
  stopAutoFix: notYet,
  fix: notYet,
} satisfies StageDriver<'validation'>
