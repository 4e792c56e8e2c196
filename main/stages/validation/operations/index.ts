// Stage 09, as the screens and the rest of the application ask it.

import type { StageDriver } from '../../../pipeline'
import { setAutoFix, stopAutoFix, validationBegins, validationEnded } from '../fix/autopilot'
import { fix } from '../fix/operations'
import { handInToRun } from '../run/hooks'
import { store } from '../store'
import { approve } from './approve'
import { begin, cancel, start, state } from './control'
import { ignore, setTestAccount } from './review'
import { downloadReport, reveal, screenshot } from './show'

// The automatic fixes, which follow a run. They build on its folder, so that can't import them.
handInToRun({ onBegin: validationBegins, onEnded: validationEnded })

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
  fix,
  setAutoFix,
  stopAutoFix,
} satisfies StageDriver<'validation'>
