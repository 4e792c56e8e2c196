// What the screens can ask of the stages from the premise to the implementation, 01 to 06.
//
// `mark` is a digest of what the user was shown. When that has changed since, their approval is refused. `token` stands for
// a file that they have picked.

import type { UsersFile } from '../../../common/own-work'
import type {
  EarlierPhase,
  PhaseApproval,
  Stage06Options,
  Stage06View,
  TaskMessageInput,
  TrackerLine,
} from '../../stages/build/phases/records'
import type { PlanApproval, PlanDecision, Stage05View } from '../../stages/build/plan/records'
import type { FeatureDecision, Stage02Inputs, Stage02View } from '../../stages/definition/features/records'
import type { AnswerItem, EditorDocument, Stage01View } from '../../stages/definition/premise/records'
import type {
  IdentityDecision,
  IdentityRequest,
  PickedLogo,
  Stage03View,
} from '../../stages/design/identity/records'
import type { ImportInput, ScreenScope, Stage04View } from '../../stages/design/screen-flow/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

/**
 * Each key serves twice: the bridge makes a page function of it, and `PipelineChannels` puts the
 * stage before it, so `state` is also `stage01State`. Renaming a key therefore changes both. Two
 * keys get another name in the page: `edit` becomes `editDocument` and `event` becomes `onState`.
 * The signatures are types only and leave nothing at run time, so the order of the arguments is
 * the whole agreement between the two sides. `mark` may be left out for the brainstorm, but
 * `approve` requires it.
 */
export const Stage01Channels = channels('pipeline:stage01-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage01View>>(),
  start: ask<(projectId: string) => Result<Stage01View>>(),
  reply: ask<(projectId: string, text: string) => Result<Stage01View>>(),
  answer: ask<(projectId: string, answers: AnswerItem[]) => Result<Stage01View>>(),
  approveBrainstorm: ask<(projectId: string, mark?: string) => Result<Stage01View>>(),
  requestChanges: ask<(projectId: string, feedback: string) => Result<Stage01View>>(),
  retry: ask<(projectId: string) => Result<Stage01View>>(),
  approve: ask<(projectId: string, mark: string) => Result<Stage01View>>(),
  cancel: ask<(projectId: string) => void>(),
  edit: ask<(projectId: string, file: string, content: string, etag: string | null) => Result<Stage01View>>(),
  openEditor: ask<(projectId: string, file: string) => Result<EditorDocument>>(),
  event: news<(view: Stage01View) => void>(),
})

/**
 * The bridge passes arguments on as they come and fills in no defaults for this table.
 * `generate(id, inputs)` thus sends two arguments, while `generate(id, inputs, null)` sends three,
 * so whatever answers has to take a missing `feedback` and a null one alike. `cancel` resolves to
 * no view, unlike `retry` or `approve`, so its caller can't read the new state from the answer.
 */
export const Stage02Channels = channels('pipeline:stage02-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage02View>>(),
  generate:
    ask<(projectId: string, inputs: Stage02Inputs, feedback?: string | null) => Result<Stage02View>>(),
  decide: ask<(projectId: string, decision: FeatureDecision) => Result<Stage02View>>(),
  retry: ask<(projectId: string) => Result<Stage02View>>(),
  approve: ask<(projectId: string, mark: string) => Result<Stage02View>>(),
  cancel: ask<(projectId: string) => void>(),
  event: news<(view: Stage02View) => void>(),
})

/**
 * `pickLogo` is the one request here that names no project: its answer carries a `token` together
 * with the logo, and null takes the place of both, never of one alone. That null, like the one of
 * `download`, lies inside the `Result`, so a caller has to look for it even after a success.
 */
export const Stage03Channels = channels('pipeline:stage03-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage03View>>(),
  generate: ask<(projectId: string, request: IdentityRequest) => Result<Stage03View>>(),
  decide: ask<(projectId: string, decision: IdentityDecision) => Result<Stage03View>>(),
  retry: ask<(projectId: string) => Result<Stage03View>>(),
  approve: ask<(projectId: string, mark: string) => Result<Stage03View>>(),
  download: ask<(projectId: string) => Result<string | null>>(),
  pickLogo: ask<(onDark?: boolean) => Result<{ token: string; logo: PickedLogo } | null>>(),
  cancel: ask<(projectId: string) => void>(),
  event: news<(view: Stage03View) => void>(),
})

/**
 * `import` is a reserved word: it can be a key, but not the name of a variable, and the page has
 * it as `importDesign`. In `approve`, `acknowledgeGaps` comes before `mark`, so the mark is the
 * third argument here and the second in stages 01 to 03. `pickPen` takes no arguments at all.
 */
export const Stage04Channels = channels('pipeline:stage04-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage04View>>(),
  generate: ask<(projectId: string, scope: ScreenScope) => Result<Stage04View>>(),
  retry: ask<(projectId: string) => Result<Stage04View>>(),
  approve: ask<(projectId: string, acknowledgeGaps: boolean, mark: string) => Result<Stage04View>>(),
  sync: ask<(projectId: string) => Result<Stage04View>>(),
  open: ask<(projectId: string) => Result<null>>(),
  thumbnails: ask<(projectId: string) => Result<Record<string, string>>>(),
  cancel: ask<(projectId: string) => void>(),
  pickPen: ask<() => Result<{ token: string; name: string } | null>>(),
  import: ask<(projectId: string, source: ImportInput) => Result<Stage04View>>(),
  event: news<(view: Stage04View) => void>(),
})

/**
 * `feedback` is the second argument of `generate` here, but the third in stage 02, where the
 * inputs precede it. `approve` likewise takes its input before the mark: `approve(id, input,
 * mark)`.
 */
export const Stage05Channels = channels('pipeline:stage05-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage05View>>(),
  generate: ask<(projectId: string, feedback?: string | null) => Result<Stage05View>>(),
  decide: ask<(projectId: string, decision: PlanDecision) => Result<Stage05View>>(),
  retry: ask<(projectId: string) => Result<Stage05View>>(),
  approve: ask<(projectId: string, input: PlanApproval, mark: string) => Result<Stage05View>>(),
  cancel: ask<(projectId: string) => void>(),
  event: news<(view: Stage05View) => void>(),
})

/**
 * There is no `cancel` here: `pause` and `stop` take its place, and both answer with the new view.
 * `skip` needs a `vaskId`, whereas `taskLog` also accepts null for it, with the phase still given.
 * `usersFiles` only lists, while `takeFiles` and `leaveOutFiles` get paths and answer with the
 * view, so a list fetched before them isn't renewed by their answer.
 */
export const Stage06Channels = channels('pipeline:stage06-', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage06View>>(),
  start: ask<(projectId: string) => Result<Stage06View>>(),
  pause: ask<(projectId: string) => Result<Stage06View>>(),
  stop: ask<(projectId: string) => Result<Stage06View>>(),
  retry: ask<(projectId: string) => Result<Stage06View>>(),
  skip: ask<(projectId: string, phase: number, vaskId: string) => Result<Stage06View>>(),
  approvePhase: ask<(projectId: string, input: PhaseApproval, mark: string) => Result<Stage06View>>(),
  refreshChecks: ask<(projectId: string) => Result<Stage06View>>(),
  taskLog: ask<(projectId: string, phase: number, vaskId: string | null) => Result<TrackerLine[]>>(),
  earlier: ask<(projectId: string) => Result<EarlierPhase[]>>(),
  rerunChecks: ask<(projectId: string) => Result<Stage06View>>(),
  /** The user's files in the checkout that aren't committed. */
  usersFiles: ask<(projectId: string) => Result<UsersFile[]>>(),
  /** Takes these of them into the work. */
  takeFiles: ask<(projectId: string, paths: readonly string[]) => Result<Stage06View>>(),
  /** Takes files out of the phase under review that changed while a command of an agent ran. */
  leaveOutFiles: ask<(projectId: string, paths: readonly string[]) => Result<Stage06View>>(),
  fixPullRequest: ask<(projectId: string) => Result<Stage06View>>(),
  send: ask<(projectId: string, input: TaskMessageInput) => Result<Stage06View>>(),
  setOptions: ask<(projectId: string, options: Stage06Options) => Result<Stage06View>>(),
  event: news<(view: Stage06View) => void>(),
})
