// The messages that the application posts to a channel: a stage waits for approval, is completed or has failed, or a release is
// live.

import { pad2 } from '../../../common/texts'
import { blocks, clip, context, MAX_BLOCKS, SECTION_MAX, section } from './blocks'
import { chunk, escapeText, markdownToMrkdwn, plainText } from './mrkdwn'
import type { SlackMessage } from './post'

const HEADER_MAX = 150
const REASON_MAX = 600
/** Release notes are cut into pieces of so many characters, one for each block. */
const PIECE_MAX = SECTION_MAX - 100
/** Four blocks are for the title, the address, the hint that the notes go on, and who has written them. */
const MOST_PIECES = MAX_BLOCKS - 4

const stageLabel = (number: number, name: string | null | undefined): string =>
  name ? `Stage ${pad2(number)} · ${name}` : `Stage ${pad2(number)}`

const inProject = (name: string | null): string => (name ? ` — ${escapeText(name)}` : '')
const code = (text: string | null | undefined): string | null => (text ? `\`${escapeText(text)}\`` : null)
const runLabel = (number: number | null | undefined): string | null => (number ? `Run #${number}` : null)

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

interface StageFacts {
  projectName: string | null
  /** "owner/name" */
  repository: string | null
  stageNumber: number
  stageName: string | null
}

interface StageNeedsAttention extends StageFacts {
  artifactName?: string | null
  runNumber?: number | null
}

export function approvalMessage(stage: StageNeedsAttention): SlackMessage {
  const { projectName, repository, artifactName, runNumber } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const artifact = code(artifactName)
  const project = projectName ? `${projectName}: ` : ''
  return {
    text: plainText(`Review needed — ${project}${label} is waiting for approval.`),
    blocks: blocks(
      section(
        `:eyes: *Review needed*${inProject(projectName)}`,
        `*${escapeText(label)}* is waiting for a person to review and approve it.`,
        artifact && `Artifact: ${artifact}`,
      ),
      context(code(repository), runLabel(runNumber), 'Approve it in Plovin Arbenza'),
    ),
  }
}

interface StageCompleted extends StageFacts {
  next: { number: number; name: string | null } | null
  /** Every stage of the project is done. */
  pipelineDone: boolean
}

export function completionSlackMessage(stage: StageCompleted): SlackMessage {
  const { projectName, repository, next, pipelineDone } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const nextLabel = next && stageLabel(next.number, next.name)
  const allDone = 'Every stage of the pipeline is done.'
  const outlook = pipelineDone ? allDone : nextLabel && `Next up: ${nextLabel}.`
  const formattedOutlook = nextLabel && `Next up: *${escapeText(nextLabel)}*.`
  const project = projectName ? ` — ${projectName}` : ''
  const completed = `${label} completed${project}.`
  return {
    text: plainText(outlook ? `${completed} ${outlook}` : completed),
    blocks: blocks(
      section(
        `:white_check_mark: *${escapeText(label)} completed*${inProject(projectName)}`,
        pipelineDone ? `:tada: ${allDone}` : formattedOutlook,
      ),
      context(code(repository)),
    ),
  }
}

interface StageFailed extends StageNeedsAttention {
  reason?: string | null
}

export function failureMessage(stage: StageFailed): SlackMessage {
  const { projectName, repository, runNumber } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const reason = clip(stage.reason?.trim() ?? '', REASON_MAX)
  const project = projectName ? ` — ${projectName}` : ''
  const ending = reason ? `: ${reason}` : '.'
  return {
    text: plainText(`${label} failed${project}${ending}`),
    blocks: blocks(
      section(
        `:x: *${escapeText(label)} failed*${inProject(projectName)}`,
        ...(reason ? reason.split(/\r\n?|\n/).map(line => `>${escapeText(line)}`) : []),
      ),
      context(code(repository), runLabel(runNumber), 'Open the stage in Plovin Arbenza to retry it'),
    ),
  }
}

// ── Releases ─────────────────────────────────────────────────────────────────────────────────────────────────────

interface ReleasedNotes {
  projectName: string
  version: string
  /** The production address. */
  url: string | null
  /** In Markdown. */
  body: string
  /** Says who has written the notes. */
  drafted: string | null
}

export function releaseNotesMessage({
  projectName,
  version,
  url,
  body,
  drafted,
}: ReleasedNotes): SlackMessage {
  const title = `${projectName} ${version} is live`
  const pieces = chunk(markdownToMrkdwn(body), PIECE_MAX)
  const header = clip(`:rocket: ${title}`, HEADER_MAX)
  const link = url && `Production: <${escapeText(url)}|${escapeText(url.replace(/^https?:\/\//, ''))}>`
  return {
    text: plainText(url ? `${title} at ${url}.` : `${title}.`),
    blocks: blocks(
      { type: 'header', text: { type: 'plain_text', text: header, emoji: true } },
      link ? section(link) : null,
      ...pieces.slice(0, MOST_PIECES).map(piece => section(piece)),
      pieces.length > MOST_PIECES ? section('_The notes go on in Plovin Arbenza._') : null,
      context(drafted && escapeText(drafted), 'Posted from Plovin Arbenza'),
    ),
  }
}
