// How much fits. The screens let nobody type more. What is longer all the same is cut by the main process, or refused by it or by the
// services.

/** In characters. */
export const LONGEST = {
  /** Between members, and what stands beside an attachment. */
  message: 4000,
  attachmentNote: 200,
  fileName: 200,
  /** About an artifact, with the passage that it is about. */
  comment: 8000,
  quote: 2000,
  section: 200,
  /** What somebody does right now: "Reading the SPEC" */
  activity: 160,
  /** For AI teammates, and for what they are given to do. */
  teammateName: 80,
  teammatePrompt: 8000,
  assignment: 500,
  backlogTitle: 200,
  releaseVersion: 40,
  releaseNotes: 10_000,
  /** What a tool answered to a test, and each fact that it showed. */
  toolAnswer: 4000,
  toolFact: 2000,
  /** What a person tells the agent of a stage. */
  feedback: 4000,
  approvalNote: 2000,
  /** Why a finding or a requirement is left as it is. */
  dismissal: 500,
} as const

export const MOST_ATTACHMENTS = 5
/** A secret names the stages that read it by their numbers. */
export const MOST_SECRET_STAGES = 10

const KB = 1024
const MB = 1024 * KB
/** In bytes. */
export const LARGEST = { messageFile: 20 * MB, pipelineFile: 256 * KB } as const
