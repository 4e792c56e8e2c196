// The artifacts' routes: what a stage has made is stored here, read, compared and replaced by newer versions.

import { isUtf8 } from 'node:buffer'
import { z } from 'zod'
import type { Artifact } from '../../main/session/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { queryNumber, readBody, Whole } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { runInTurn } from '../http/large'
import { Refusal } from '../http/refusal'
import { offerUpload, readContent, storeText, takeOverContent } from '../storage/contents'
import type { Tx } from '../storage/records'
import { artifactFor, artifactsOf, versionOf, versionsOf } from './artifact-store'
import { compareApart } from './compare-apart'
import type { Row } from './rows'
import { afterEdit } from './rules/completing'
import { inProject, projectFor, runFor, saveProject } from './store'

const FILE_BYTES = 64 * 1024 * 1024
/** Longer texts aren't compared line by line. */
const COMPARED_BYTES = 4 * 1024 * 1024

// The content type comes back as a header, which takes no other letters.
const ContentType = z
  .string()
  .trim()
  .regex(/^[\x20-\x7e]{1,200}$/, 'This is not a content type.')

const Content = z.object({
  producedByRunId: z.string().nullish(),
  content: z.string().nullish(),
  blobId: z.string().nullish(),
})
const NewArtifact = Content.extend({
  stageNumber: Whole,
  fileName: z.string().trim().min(1).max(300),
  contentType: ContentType,
})
const NewVersion = Content.extend({
  note: z.string().max(2000).nullish(),
  /** The version that its author has seen and means to replace. */
  replaces: Whole.nullish(),
})
const Upload = z.object({
  fileName: z.string(),
  contentType: ContentType,
  sizeBytes: z.int().min(0),
})

const etagOf = (artifact: Artifact) => `"${artifact.id}:${artifact.currentVersion}"`

/** As it left here. A proxy that compresses an answer makes it W/"…" or "…-gzip", and it comes back like that. */
const sentTag = (tag: string) => tag.replace(/^W\//, '').replace(/-\w+"$/, '"')

export function artifactRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/artifacts', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await artifactsOf(db, project.id))
  })

  app.post('/projects/:id/artifacts', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const sent = await readBody(c, NewArtifact)
    const contentId = await contentIdOf(caller, sent.contentType, sent)
    const artifact = await inProject(house, caller, c.req.param('id'), async (tx, project) => {
      if (!project.stages.some(({ number }) => number === sent.stageNumber)) {
        throw new Refusal('validation_failed', `This project has no stage ${sent.stageNumber}.`)
      }
      const now = house.now().toISOString()
      const replaced = await tx
        .updateTable('artifacts')
        .set({ approval: 'superseded', updated_at: now })
        .where('project_id', '=', project.id)
        .where('stage_number', '=', sent.stageNumber)
        .where('file_name', '=', sent.fileName)
        .where('approval', '!=', 'superseded')
        .returning('id')
        .execute()
      const id = newId('art')
      await tx
        .insertInto('artifacts')
        .values({
          id,
          workspace_id: caller.workspaceId,
          project_id: project.id,
          stage_number: sent.stageNumber,
          file_name: sent.fileName,
          content_type: sent.contentType,
          current_version: 1,
          approval: 'pending',
          approved_at: null,
          created_at: now,
          updated_at: now,
        })
        .execute()
      const byStage = await addVersion(
        tx,
        caller,
        { id, version: 1, contentId, note: null, ...sent },
        project.id,
      )
      const edited = replaced.length > 0 && byStage !== sent.stageNumber
      await saveProject(tx, house, project, edited ? afterEdit(project, sent.stageNumber) : project)
      return artifactFor(tx, caller, id)
    })
    return answer(c, artifact, 201)
  })

  app.post('/artifacts/uploads', allowed('canApproveDocuments'), async c => {
    const { contentType, sizeBytes } = await readBody(c, Upload)
    if (sizeBytes > FILE_BYTES) {
      throw new Refusal('payload_too_large', 'Files of more than 64 MB can’t be stored.')
    }
    return answer(
      c,
      await offerUpload(house, { workspaceId: c.get('caller').workspaceId, contentType, sizeBytes }),
      201,
    )
  })

  app.get('/artifacts/:id', async c => answer(c, await artifactFor(db, c.get('caller'), c.req.param('id'))))

  app.get('/artifacts/:id/versions', async c => {
    const { id } = await artifactFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await versionsOf(db, id))
  })

  app.post('/artifacts/:id/versions', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const sent = await readBody(c, NewVersion)
    const known = await artifactFor(db, caller, c.req.param('id'))
    const contentId = await contentIdOf(caller, known.contentType, sent)
    const updated = await inProject(house, caller, known.projectId, async (tx, project) => {
      const artifact = await artifactFor(tx, caller, known.id)
      const based = c.req.header('if-match')
      if (based !== undefined && sentTag(based) !== etagOf(artifact)) {
        throw new Refusal(
          'precondition_failed',
          `${artifact.fileName} was changed by someone else meanwhile.`,
        )
      }
      const { currentVersion, fileName } = artifact
      if (sent.replaces != null && sent.replaces !== currentVersion) {
        const message = `Somebody saved v${currentVersion} of ${fileName} meanwhile. Look at it before you replace it.`
        throw new Refusal('conflict', message, { currentVersion })
      }
      const version = currentVersion + 1
      const byStage = await addVersion(
        tx,
        caller,
        { id: artifact.id, version, contentId, note: sent.note ?? null, ...sent },
        project.id,
      )
      await tx
        .updateTable('artifacts')
        .set({
          current_version: version,
          approval: 'pending',
          approved_at: null,
          updated_at: house.now().toISOString(),
        })
        .where('id', '=', artifact.id)
        .execute()
      const edited = byStage !== artifact.stageNumber
      await saveProject(tx, house, project, edited ? afterEdit(project, artifact.stageNumber) : project)
      return artifactFor(tx, caller, artifact.id)
    })
    return answer(c, updated, 201)
  })

  app.get('/artifacts/:id/content', async c => {
    const artifact = await artifactFor(db, c.get('caller'), c.req.param('id'))
    const { content_id } = await versionOf(db, artifact.id, artifact.currentVersion)
    return c.body(await readContent(house, content_id), 200, {
      // Clients take apart what calls itself JSON, looking for an answer's own form.
      'content-type': /\bjson\b/i.test(artifact.contentType)
        ? 'text/plain; charset=utf-8'
        : artifact.contentType,
      'content-length': String(artifact.sizeBytes),
      etag: etagOf(artifact),
    })
  })

  app.get('/artifacts/:id/diff', async c => {
    const artifact = await artifactFor(db, c.get('caller'), c.req.param('id'))
    const version = (name: string) =>
      versionOf(db, artifact.id, queryNumber(c, name, { min: 0, max: 1e9, default: 0 }))
    const from = await version('from')
    const to = await version('to')
    if (Math.max(from.size_bytes, to.size_bytes) > COMPARED_BYTES) return answer(c, { patch: '' })
    const patch = await runInTurn(`compare ${c.get('person').id}`, async () => {
      const before = await comparedText(from)
      const after = await comparedText(to)
      return before === null || after === null ? '' : compareApart(artifact.fileName, before, after)
    })
    return answer(c, { patch })
  })

  /** The contents are on the disk before any row speaks of them. */
  async function contentIdOf(caller: Caller, contentType: string, sent: z.infer<typeof Content>) {
    if (sent.blobId) return sent.blobId
    if (sent.content == null) throw new Refusal('validation_failed', 'The content is missing.')
    return (await storeText(house, { workspaceId: caller.workspaceId, contentType, text: sent.content })).id
  }

  /** Answers the number of the stage whose run made it, null for a version made by hand. */
  async function addVersion(
    tx: Tx,
    caller: Caller,
    made: {
      id: string
      version: number
      contentId: string
      note: string | null
      producedByRunId?: string | null
    },
    projectId: string,
  ): Promise<number | null> {
    const run = made.producedByRunId ? await runFor(tx, caller, made.producedByRunId) : null
    if (run && run.project_id !== projectId) {
      throw new Refusal('validation_failed', 'This run belongs to another project.')
    }
    const content = await takeOverContent(tx, caller.workspaceId, made.contentId)
    await tx
      .insertInto('artifact_versions')
      .values({
        artifact_id: made.id,
        version: made.version,
        note: made.note ?? (run ? `Run #${run.number}` : null),
        produced_by_run_id: run?.id ?? null,
        approval: 'pending',
        content_id: content.id,
        checksum: content.checksum,
        size_bytes: content.sizeBytes,
        created_at: house.now().toISOString(),
      })
      .execute()
    return run?.stage_number ?? null
  }

  async function comparedText(version: Row<'artifact_versions'>): Promise<string | null> {
    const bytes = Buffer.from(await new Response(await readContent(house, version.content_id)).arrayBuffer())
    return isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : null
  }
}
