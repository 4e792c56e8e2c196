// The stages from the premise to the implementation, 01 to 06.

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

export const StageChannels = {
  stage01State: 'pipeline:stage01-state',
  stage01Start: 'pipeline:stage01-start',
  stage01Reply: 'pipeline:stage01-reply',
  stage01Answer: 'pipeline:stage01-answer',
  stage01ApproveBrainstorm: 'pipeline:stage01-approve-brainstorm',
  stage01RequestChanges: 'pipeline:stage01-request-changes',
  stage01Retry: 'pipeline:stage01-retry',
  stage01Approve: 'pipeline:stage01-approve',
  stage01Cancel: 'pipeline:stage01-cancel',
  stage01Edit: 'pipeline:stage01-edit',
  stage01OpenEditor: 'pipeline:stage01-open-editor',
  stage01Event: 'pipeline:stage01-event',
  stage02State: 'pipeline:stage02-state',
  stage02Generate: 'pipeline:stage02-generate',
  stage02Decide: 'pipeline:stage02-decide',
  stage02Retry: 'pipeline:stage02-retry',
  stage02Approve: 'pipeline:stage02-approve',
  stage02Cancel: 'pipeline:stage02-cancel',
  stage02Event: 'pipeline:stage02-event',
  stage03State: 'pipeline:stage03-state',
  stage03Generate: 'pipeline:stage03-generate',
  stage03Decide: 'pipeline:stage03-decide',
  stage03Retry: 'pipeline:stage03-retry',
  stage03Approve: 'pipeline:stage03-approve',
  stage03Download: 'pipeline:stage03-download',
  stage03PickLogo: 'pipeline:stage03-pick-logo',
  stage03Cancel: 'pipeline:stage03-cancel',
  stage03Event: 'pipeline:stage03-event',
  stage04State: 'pipeline:stage04-state',
  stage04Generate: 'pipeline:stage04-generate',
  stage04Retry: 'pipeline:stage04-retry',
  stage04Approve: 'pipeline:stage04-approve',
  stage04Sync: 'pipeline:stage04-sync',
  stage04Open: 'pipeline:stage04-open',
  stage04Thumbnails: 'pipeline:stage04-thumbnails',
  stage04Cancel: 'pipeline:stage04-cancel',
  stage04PickPen: 'pipeline:stage04-pick-pen',
  stage04Import: 'pipeline:stage04-import',
  stage04Event: 'pipeline:stage04-event',
  stage05State: 'pipeline:stage05-state',
  stage05Generate: 'pipeline:stage05-generate',
  stage05Decide: 'pipeline:stage05-decide',
  stage05Retry: 'pipeline:stage05-retry',
  stage05Approve: 'pipeline:stage05-approve',
  stage05Cancel: 'pipeline:stage05-cancel',
  stage05Event: 'pipeline:stage05-event',
  stage06State: 'pipeline:stage06-state',
  stage06Start: 'pipeline:stage06-start',
  stage06Pause: 'pipeline:stage06-pause',
  stage06Stop: 'pipeline:stage06-stop',
  stage06Retry: 'pipeline:stage06-retry',
  stage06Skip: 'pipeline:stage06-skip',
  stage06ApprovePhase: 'pipeline:stage06-approve-phase',
  stage06RefreshChecks: 'pipeline:stage06-refresh-checks',
  stage06TaskLog: 'pipeline:stage06-task-log',
  stage06Earlier: 'pipeline:stage06-earlier',
  stage06RerunChecks: 'pipeline:stage06-rerun-checks',
  stage06FixPullRequest: 'pipeline:stage06-fix-pull-request',
  stage06Send: 'pipeline:stage06-send',
  stage06SetOptions: 'pipeline:stage06-set-options',
  stage06Event: 'pipeline:stage06-event',
} as const

export interface StageRequests {
  'pipeline:stage01-state': (projectId: string, refresh?: boolean) => Result<Stage01View>
  'pipeline:stage01-start': (projectId: string) => Result<Stage01View>
  'pipeline:stage01-reply': (projectId: string, text: string) => Result<Stage01View>
  'pipeline:stage01-answer': (projectId: string, answers: AnswerItem[]) => Result<Stage01View>
  'pipeline:stage01-approve-brainstorm': (projectId: string, mark?: string) => Result<Stage01View>
  'pipeline:stage01-request-changes': (projectId: string, feedback: string) => Result<Stage01View>
  'pipeline:stage01-retry': (projectId: string) => Result<Stage01View>
  'pipeline:stage01-approve': (projectId: string, mark: string) => Result<Stage01View>
  'pipeline:stage01-cancel': (projectId: string) => void
  'pipeline:stage01-edit': (
    projectId: string,
    file: string,
    content: string,
    etag: string | null,
  ) => Result<Stage01View>
  'pipeline:stage01-open-editor': (projectId: string, file: string) => Result<EditorDocument>

  'pipeline:stage02-state': (projectId: string, refresh?: boolean) => Result<Stage02View>
  'pipeline:stage02-generate': (
    projectId: string,
    inputs: Stage02Inputs,
    feedback?: string | null,
  ) => Result<Stage02View>
  'pipeline:stage02-decide': (projectId: string, decision: FeatureDecision) => Result<Stage02View>
  'pipeline:stage02-retry': (projectId: string) => Result<Stage02View>
  'pipeline:stage02-approve': (projectId: string, mark: string) => Result<Stage02View>
  'pipeline:stage02-cancel': (projectId: string) => void

  'pipeline:stage03-state': (projectId: string, refresh?: boolean) => Result<Stage03View>
  'pipeline:stage03-generate': (projectId: string, request: IdentityRequest) => Result<Stage03View>
  'pipeline:stage03-decide': (projectId: string, decision: IdentityDecision) => Result<Stage03View>
  'pipeline:stage03-retry': (projectId: string) => Result<Stage03View>
  'pipeline:stage03-approve': (projectId: string, mark: string) => Result<Stage03View>
  'pipeline:stage03-download': (projectId: string) => Result<string | null>
  'pipeline:stage03-pick-logo': (onDark?: boolean) => Result<{ token: string; logo: PickedLogo } | null>
  'pipeline:stage03-cancel': (projectId: string) => void

  'pipeline:stage04-state': (projectId: string, refresh?: boolean) => Result<Stage04View>
  'pipeline:stage04-generate': (projectId: string, scope: ScreenScope) => Result<Stage04View>
  'pipeline:stage04-retry': (projectId: string) => Result<Stage04View>
  'pipeline:stage04-approve': (
    projectId: string,
    acknowledgeGaps: boolean,
    mark: string,
  ) => Result<Stage04View>
  'pipeline:stage04-sync': (projectId: string) => Result<Stage04View>
  'pipeline:stage04-open': (projectId: string) => Result<null>
  'pipeline:stage04-thumbnails': (projectId: string) => Result<Record<string, string>>
  'pipeline:stage04-cancel': (projectId: string) => void
  'pipeline:stage04-pick-pen': () => Result<{ token: string; name: string } | null>
  'pipeline:stage04-import': (projectId: string, source: ImportInput) => Result<Stage04View>

  'pipeline:stage05-state': (projectId: string, refresh?: boolean) => Result<Stage05View>
  'pipeline:stage05-generate': (projectId: string, feedback?: string | null) => Result<Stage05View>
  'pipeline:stage05-decide': (projectId: string, decision: PlanDecision) => Result<Stage05View>
  'pipeline:stage05-retry': (projectId: string) => Result<Stage05View>
  'pipeline:stage05-approve': (projectId: string, input: PlanApproval, mark: string) => Result<Stage05View>
  'pipeline:stage05-cancel': (projectId: string) => void

  'pipeline:stage06-state': (projectId: string, refresh?: boolean) => Result<Stage06View>
  'pipeline:stage06-start': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-pause': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-stop': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-retry': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-skip': (projectId: string, phase: number, vaskId: string) => Result<Stage06View>
  'pipeline:stage06-approve-phase': (
    projectId: string,
    input: PhaseApproval,
    mark: string,
  ) => Result<Stage06View>
  'pipeline:stage06-refresh-checks': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-task-log': (
    projectId: string,
    phase: number,
    vaskId: string | null,
  ) => Result<TrackerLine[]>
  'pipeline:stage06-earlier': (projectId: string) => Result<EarlierPhase[]>
  'pipeline:stage06-rerun-checks': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-fix-pull-request': (projectId: string) => Result<Stage06View>
  'pipeline:stage06-send': (projectId: string, input: TaskMessageInput) => Result<Stage06View>
  'pipeline:stage06-set-options': (projectId: string, options: Stage06Options) => Result<Stage06View>
}

export interface StagePushes {
  'pipeline:stage01-event': (view: Stage01View) => void
  'pipeline:stage02-event': (view: Stage02View) => void
  'pipeline:stage03-event': (view: Stage03View) => void
  'pipeline:stage04-event': (view: Stage04View) => void
  'pipeline:stage05-event': (view: Stage05View) => void
  'pipeline:stage06-event': (view: Stage06View) => void
}
