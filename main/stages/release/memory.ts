// What the release stage remembers of a project while the application runs.

import type { DeploySetup } from '../../../common/deploy-setup'
import type { PreflightChecklist, ReleaseNotes } from '../../deploy/records'
import type { DeployingRecord } from '../common/deploying/record'
import type {
  CheckKey,
  LocalCheck,
  LoggedEvent,
  PostValidation,
  ProductionConfig,
  ProductionSetup,
  ReleaseEntry,
  ReleaseImage,
  ReleaseSchedule,
  Stage10View,
  Stage10Working,
} from './records'

/** Names of what goes on beside a release. */
export const NOTES = 'notes'
export const POST_VALIDATION = 'post-validation'

/** A variable's digest is that of this salt, its name and its value. */
export interface RunningVariables {
  container: string
  salt: string
  digests: Readonly<Record<string, string>>
  /** Those that its image has set, and nobody else. */
  ofImage: readonly string[]
}

export interface Live {
  version: string | null
  container: string | null
  /** "10.0.0.9:24000": what answers isn't on the host of today. */
  at?: string
  /** Why its container isn't healthy: "its health check fails". Null: it is; undefined: nobody can tell. */
  trouble?: string | null
  /** The names of production's containers that run on the host of today. */
  running?: readonly string[]
}

export interface Stage10Memory extends DeployingRecord {
  working: Stage10Working | null
  featuresDoc: string
  /** By the deployment's id, from the runs' logs and from this computer's file. */
  entries: Record<string, ReleaseEntry>
  /** Ids of the releases that were begun on this computer. */
  begunHere: string[]
  /** Which version the address leads to; a null version: none. Null: that couldn't be asked. */
  live: Live | null
  /** What the live version's container was started with, as far as that can be told without any value. */
  running: RunningVariables | null
  /** The version that "Roll back" would bring back isn't on the host any more. */
  gone: { deploymentId: string; why: string } | null
  /** What goes out next. */
  image: ReleaseImage | null
  testUrl: string | null
  testSetup: DeploySetup | null
  setup: ProductionSetup | null
  config: ProductionConfig | null
  /** Nginx Proxy Manager's host, as this computer reaches it. */
  proxyHost: string | null
  checklist: PreflightChecklist | null
  /** As they were when they were last made, which may be some time ago. */
  local: Partial<Record<CheckKey, LocalCheck>>
  /** What their rows have asked, and somebody on this computer has said yes to. What others have is among the events. */
  agreed: string[]
  /** The checks are being made again. */
  checking: boolean
  /** The events of the releases that matter now, in the order of their times. */
  events: LoggedEvent[]
  notes: ReleaseNotes | null
  /** Who has written the notes. */
  drafted: string | null
  notesError: string | null
  /** A first draft was begun, or isn't wanted. */
  notesTried: boolean
  summary: Stage10View['summary']
  channel: string | null
  schedule: ReleaseSchedule | null
  postValidation: PostValidation | null
  lastRollback: Stage10View['lastRollback']
}
