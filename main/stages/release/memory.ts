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

/** Names of the work that goes on beside a release, as keys of `record.sideWork`. */
export const NOTES = 'notes'
export const POST_VALIDATION = 'post-validation'

/**
 * The variables that a container on the host was started with. Their values stay there: a variable's digest is made of this salt, its
 * name and its value, which is enough to compare it.
 */
export interface RunningVariables {
  container: string
  salt: string
  digests: Readonly<Record<string, string>>
  /** Names of the variables whose value comes from the image alone: nobody has set them for production. */
  ofImage: readonly string[]
}

/** What visitors see at production's address. */
export interface Live {
  /** "1a2b3c4". Null: nothing answers, or something that no release has made. */
  version: string | null
  /** Null: it doesn't run in a container on today's host. */
  container: string | null
  /** Where the answers come from, when that isn't today's host: "10.0.0.9:24000". */
  otherAddress?: string
  /** Why the container isn't healthy: "its health check fails". Null: it is healthy. Undefined: nobody can tell. */
  trouble?: string | null
  /** Names of production's containers that run on today's host. */
  runningContainers?: readonly string[]
}

export interface Stage10Memory extends DeployingRecord {
  working: Stage10Working | null
  /** Name of the document that lists the product's features, as "PRODUCT.md". */
  featuresDoc: string
  /** What was done for each release, by the deployments' ids. It comes from the runs' logs and from a file of this computer. */
  entries: Record<string, ReleaseEntry>
  /** Ids of the releases that were begun on this computer. */
  begunHere: string[]
  /** What the address leads to. Null: that couldn't be asked. */
  live: Live | null
  /** What the live version's container was started with. Null: nothing is live, or its host couldn't be asked. */
  runningVariables: RunningVariables | null
  /** The release that "Roll back" would bring back, when its host doesn't have it any more. Null: it is there, or nobody knows. */
  goneTarget: { deploymentId: string; why: string } | null
  /** The version that goes out next. Null: none has passed the test environment. */
  image: ReleaseImage | null
  /** Where the test environment can be looked at. */
  testUrl: string | null
  /** That of the test environment, which production takes over where its own says nothing. Null: this computer has none, or can't read it. */
  testSetup: DeploySetup | null
  /** That of production. Null: this computer has none, or can't read it. */
  setup: ProductionSetup | null
  /** The setup as the next release uses it, completed with the test environment's. */
  config: ProductionConfig | null
  /** The name or address under which this computer reaches Nginx Proxy Manager. */
  proxyHost: string | null
  /** What the pipeline service wants to be true before a release. Null: it can't be read. */
  checklist: PreflightChecklist | null
  /** What this computer has checked before a release, the last time that it looked: that may be some time ago. */
  local: Partial<Record<CheckKey, LocalCheck>>
  /**
   * The questions of the checklist (`asks` of a check) that were confirmed on this computer. What others have confirmed is among the
   * events.
   */
  agreed: string[]
  /** The checks are being made again at the moment. */
  checking: boolean
  /** The events of the releases that matter now, in the order of their times. */
  events: LoggedEvent[]
  notes: ReleaseNotes | null
  /** Who has written the notes: "Edited in Plovin", or the line that names an agent. Null: somebody on another computer. */
  drafted: string | null
  notesError: string | null
  /** The first draft comes by itself, but only once for each version: it was begun, or isn't needed. */
  notesTried: boolean
  summary: Stage10View['summary']
  /** Where release notes can be posted: "#releases on Slack". */
  channel: string | null
  schedule: ReleaseSchedule | null
  postValidation: PostValidation | null
  lastRollback: Stage10View['lastRollback']
}
