// What the application tells a channel: a stage waits for approval, is completed or has failed, and a release with its notes.

import { pad2 } from '../../../common/texts'
import { blocks, clip, context, MAX_BLOCKS, SECTION_MAX, section } from './blocks'
import { chunk, escapeText, markdownToMrkdwn, plainText } from './mrkdwn'
import type { SlackMessage } from './post'

const HEADER_MAX = 150
const REASON_MAX = 600
const PIECE_MAX = SECTION_MAX - 100
/** Beside them: the title, the address, that the notes go on, and who has written them. */
const MOST_PIECES = MAX_BLOCKS - 4

const stageLabel = (number: number, name: string | null | undefined): string =>
  `Stage ${pad2(number)}${name ? ` · ${name}` : ''}`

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

export interface StageNeedsAttention extends StageFacts {
  artifactName?: string | null
  runNumber?: number | null
}

export function approvalMessage(stage: StageNeedsAttention): SlackMessage {
  const { projectName, repository, artifactName, runNumber } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const artifact = code(artifactName)
  return {
    text: plainText(
      `Review needed — ${projectName ? `${projectName}: ` : ''}${label} is waiting for approval.`,
    ),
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

export interface StageCompleted extends StageFacts {
  next: { number: number; name: string | null } | null
  /** Every stage of the project is done. */
  pipelineDone: boolean
}

export function completionSlackMessage(stage: StageCompleted): SlackMessage {
  const { projectName, repository, next, pipelineDone } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const nextLabel = next && stageLabel(next.number, next.name)
  const allDone = 'Every stage of the pipeline is done.'
  const closing = pipelineDone ? allDone : nextLabel && `Next up: ${nextLabel}.`
  const goesOn = nextLabel && `Next up: *${escapeText(nextLabel)}*.`
  return {
    text: plainText(
      `${label} completed${projectName ? ` — ${projectName}` : ''}.${closing ? ` ${closing}` : ''}`,
    ),
    blocks: blocks(
      section(
        `:white_check_mark: *${escapeText(label)} completed*${inProject(projectName)}`,
        pipelineDone ? `:tada: ${allDone}` : goesOn,
      ),
      context(code(repository)),
    ),
  }
}

export interface StageFailed extends StageNeedsAttention {
  reason?: string | null
}

export function failureMessage(stage: StageFailed): SlackMessage {
  const { projectName, repository, runNumber } = stage
  const label = stageLabel(stage.stageNumber, stage.stageName)
  const reason = clip(stage.reason?.trim() ?? '', REASON_MAX)
  return {
    text: plainText(
      `${label} failed${projectName ? ` — ${projectName}` : ''}${reason ? `: ${reason}` : '.'}`,
    ),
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

export interface ReleasedNotes {
  projectName: string
  version: string
  /** The production address. */
  url: string | null
  /** Markdown. */
  body: string
  /** Who has written them. */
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
    text: plainText(`${title}${url ? ` at ${url}` : ''}.`),
    blocks: blocks(
      { type: 'header', text: { type: 'plain_text', text: header, emoji: true } },
      link ? section(link) : null,
      ...pieces.slice(0, MOST_PIECES).map(piece => section(piece)),
      pieces.length > MOST_PIECES ? section('_The notes go on in Plovin Arbenza._') : null,
      context(drafted && escapeText(drafted), 'Posted from Plovin Arbenza'),
    ),
  }
}
