// What a message carries: an artifact, a stage, or a file of the sender's.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import { shownStatus } from '../../common/whose-turn'
import type { MessageAttachment, TeamMessage } from '../../main/team/records'
import { Whole } from '../http/body'
import { Refusal } from '../http/refusal'
import { haltInRow, stagesWithRuns } from '../pipeline/project-answers'
import { takeOverContent } from '../storage/contents'
import type { Db, Tx } from '../storage/records'

const Id = z.string().min(1).max(80)
const Note = z.string().max(LONGEST.attachmentNote).nullish()
export const SentAttachment = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('artifact'),
    artifactId: Id,
    version: Whole.min(1).nullish(),
    note: Note,
  }),
  z.object({ kind: z.literal('stage'), projectId: Id, stageNumber: Whole.min(1), note: Note }),
  z.object({ kind: z.literal('file'), fileId: Id, name: z.string().min(1).max(LONGEST.fileName) }),
])
type Sent<Kind> = Extract<z.infer<typeof SentAttachment>, { kind: Kind }>

/** What a message keeps of a stage that it shares. Of a shared document's stage it keeps the same, but for how it stands. */
type AttachedStage = Omit<Extract<MessageAttachment, { kind: 'stage' }>, 'kind' | 'note'>

const invalidAttachment = () =>
  new Refusal('validation_failed', 'One of the attachments isn’t valid anymore. Remove it and try again.')

/** What a message keeps of an attachment. Refuses what its author can't share in this workspace. */
export function attach(
  tx: Tx,
  workspaceId: string,
  conversationId: string,
  sent: z.infer<typeof SentAttachment>,
): Promise<MessageAttachment> {
  switch (sent.kind) {
    case 'artifact':
      return attachArtifact(tx, workspaceId, sent)
    case 'stage':
      return attachStage(tx, workspaceId, sent)
    case 'file':
      return attachFile(tx, workspaceId, conversationId, sent)
  }
}

async function attachArtifact(
  tx: Tx,
  workspaceId: string,
  sent: Sent<'artifact'>,
): Promise<MessageAttachment> {
  const artifact = await tx
    .selectFrom('artifacts')
    .select(['project_id', 'stage_number', 'file_name', 'current_version'])
    .where('id', '=', sent.artifactId)
    .executeTakeFirst()
  if (!artifact || (sent.version ?? 1) > artifact.current_version) throw invalidAttachment()
  const stage = await stageOf(tx, workspaceId, artifact.project_id, artifact.stage_number)
  const { stageStatus: _, halt: __, ...place } = stage
  return {
    kind: 'artifact',
    artifactId: sent.artifactId,
    ...place,
    fileName: artifact.file_name,
    version: sent.version ?? null,
    note: sent.note ?? null,
  }
}

async function attachStage(tx: Tx, workspaceId: string, sent: Sent<'stage'>): Promise<MessageAttachment> {
  const stage = await stageOf(tx, workspaceId, sent.projectId, sent.stageNumber)
  return { kind: 'stage', ...stage, note: sent.note ?? null }
}

async function stageOf(
  tx: Tx,
  workspaceId: string,
  projectId: string,
  number: number,
): Promise<AttachedStage> {
  const stage = await stagesWithRuns(tx)
    .innerJoin('projects', 'projects.id', 'stages.project_id')
    .select('projects.name as projectName')
    .where('projects.id', '=', projectId)
    .where('projects.workspace_id', '=', workspaceId)
    .where('projects.deleted_at', 'is', null)
    .where('stages.number', '=', number)
    .executeTakeFirst()
  if (!stage) throw invalidAttachment()
  return {
    projectId,
    projectName: stage.projectName,
    stageNumber: number,
    stageName: stage.name,
    ...standing(stage),
  }
}

const standing = (stage: Awaited<ReturnType<ReturnType<typeof stagesWithRuns>['execute']>>[number]) => ({
  stageStatus: shownStatus(stage),
  halt: haltInRow(stage.runStatus, stage.runError),
})

/** Shares an uploaded file: from now on everyone in the conversation can read it, and nobody else. */
async function attachFile(
  tx: Tx,
  workspaceId: string,
  conversationId: string,
  { fileId, name }: Sent<'file'>,
): Promise<MessageAttachment> {
  const sharedFile = await tx
    .selectFrom('conversation_files')
    .select('content_id')
    .where('conversation_id', '=', conversationId)
    .where('content_id', '=', fileId)
    .executeTakeFirst()
  if (!sharedFile) {
    // An uploaded file that belongs to nothing is removed after a while.
    await takeOverContent(tx, workspaceId, fileId)
    await tx
      .insertInto('conversation_files')
      .values({ conversation_id: conversationId, content_id: fileId })
      .execute()
  }
  const content = await tx
    .selectFrom('contents')
    .select(['content_type as contentType', 'size_bytes as sizeBytes'])
    .where('id', '=', fileId)
    .executeTakeFirstOrThrow()
  return { kind: 'file', fileId, name, ...content }
}

/**
 * Gives the stages that messages share their present status, in place of the one that they had when they were shared.
 */
export async function withCurrentStages(
  db: Db,
  workspaceId: string,
  messages: TeamMessage[],
): Promise<TeamMessage[]> {
  const sharedStages = messages
    .flatMap(message => message.attachments)
    .filter(attachment => attachment.kind === 'stage')
  if (!sharedStages.length) return messages

  const stages = await stagesWithRuns(db)
    .innerJoin('projects', 'projects.id', 'stages.project_id')
    .where('projects.workspace_id', '=', workspaceId)
    .where('projects.id', 'in', [...new Set(sharedStages.map(shared => shared.projectId))])
    .execute()
  for (const shared of sharedStages) {
    const stage = stages.find(row => row.project_id === shared.projectId && row.number === shared.stageNumber)
    if (stage) Object.assign(shared, standing(stage))
  }
  return messages
}
