// The routes of artifacts, the files that stages make: they are stored, read, compared and replaced by newer versions.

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

const MOST_UPLOAD_BYTES = 64 * 1024 * 1024
/** Longer texts aren't compared line by line. */
const MOST_COMPARED_BYTES = 4 * 1024 * 1024

// The content type comes back as a header, which takes no other letters.
const ContentType = z
  .string()
  .trim()
  .regex(/^[\x20-\x7e]{1,200}$/, 'This is not a content type.')

/** Either the text itself or the id of what was uploaded before. */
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

export function artifactRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/artifacts', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await artifactsOf(db, project.id))
  })

  app.post('/projects/:id/artifacts', allowed('canApproveDocuments'), async c => {
    const newArtifact = await readBody(c, NewArtifact)
    return answer(c, await createArtifact(house, c.get('caller'), c.req.param('id'), newArtifact), 201)
  })

  app.post('/artifacts/uploads', allowed('canApproveDocuments'), async c => {
    const { contentType, sizeBytes } = await readBody(c, Upload)
    if (sizeBytes > MOST_UPLOAD_BYTES) {
      throw new Refusal('payload_too_large', 'Files of more than 64 MB can’t be stored.')
    }
    const { workspaceId } = c.get('caller')
    return answer(c, await offerUpload(house, { workspaceId, contentType, sizeBytes }), 201)
  })

  app.get('/artifacts/:id', async c => answer(c, await artifactFor(db, c.get('caller'), c.req.param('id'))))

  app.get('/artifacts/:id/versions', async c => {
    const { id } = await artifactFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await versionsOf(db, id))
  })

  app.post('/artifacts/:id/versions', allowed('canApproveDocuments'), async c => {
    const newVersion = await readBody(c, NewVersion)
    const seenTag = c.req.header('if-match')
    const artifact = await replaceArtifact(house, c.get('caller'), c.req.param('id'), newVersion, seenTag)
    return answer(c, artifact, 201)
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
    const versionInQuery = (name: 'from' | 'to') =>
      versionOf(db, artifact.id, queryNumber(c, name, { min: 0, max: 1e9, default: 0 }))
    const from = await versionInQuery('from')
    const to = await versionInQuery('to')
    // An empty patch says that the two can't be compared line by line.
    if (Math.max(from.size_bytes, to.size_bytes) > MOST_COMPARED_BYTES) return answer(c, { patch: '' })

    const patch = await runInTurn(`compare ${c.get('person').id}`, async () => {
      const oldText = await textOf(house, from)
      const newText = await textOf(house, to)
      if (oldText === null || newText === null) return ''
      return compareApart(artifact.fileName, oldText, newText)
    })
    return answer(c, { patch })
  })
}

/** Stores a new file of a stage. An earlier one of the same name stays, as superseded. */
async function createArtifact(
  house: House,
  caller: Caller,
  projectId: string,
  sent: z.infer<typeof NewArtifact>,
): Promise<Artifact> {
  const { stageNumber } = sent
  const contentId = await storedContentId(house, caller, sent.contentType, sent)
  return inProject(house, caller, projectId, async (tx, project) => {
    if (!project.stages.some(({ number }) => number === stageNumber)) {
      throw new Refusal('validation_failed', `This project has no stage ${stageNumber}.`)
    }

    const now = house.now().toISOString()
    const superseded = await tx
      .updateTable('artifacts')
      .set({ approval: 'superseded', updated_at: now })
      .where('project_id', '=', project.id)
      .where('stage_number', '=', stageNumber)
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
        stage_number: stageNumber,
        file_name: sent.fileName,
        content_type: sent.contentType,
        current_version: 1,
        approval: 'pending',
        approved_at: null,
        created_at: now,
        updated_at: now,
      })
      .execute()
    const makingStage = await addVersion(tx, house, caller, project.id, {
      artifactId: id,
      version: 1,
      contentId,
      note: null,
      producedByRunId: sent.producedByRunId,
    })

    const isEdit = superseded.length > 0 && makingStage !== stageNumber
    await saveProject(tx, house, project, isEdit ? afterEdit(project, stageNumber) : project)
    return artifactFor(tx, caller, id)
  })
}

/**
 * Stores another version of an artifact. `seenTag` names the version that its author has seen, as `etagOf` gives it.
 */
async function replaceArtifact(
  house: House,
  caller: Caller,
  id: string,
  sent: z.infer<typeof NewVersion>,
  seenTag: string | undefined,
): Promise<Artifact> {
  const { projectId, contentType } = await artifactFor(house.db, caller, id)
  const contentId = await storedContentId(house, caller, contentType, sent)
  return inProject(house, caller, projectId, async (tx, project) => {
    const artifact = await artifactFor(tx, caller, id)
    const { currentVersion, fileName, stageNumber } = artifact
    if (seenTag !== undefined && asWeSentIt(seenTag) !== etagOf(artifact)) {
      throw new Refusal('precondition_failed', `${fileName} was changed by someone else meanwhile.`)
    }
    if (sent.replaces != null && sent.replaces !== currentVersion) {
      const message = `Somebody saved v${currentVersion} of ${fileName} meanwhile. Look at it before you replace it.`
      throw new Refusal('conflict', message, { currentVersion })
    }

    const version = currentVersion + 1
    const makingStage = await addVersion(tx, house, caller, project.id, {
      artifactId: id,
      version,
      contentId,
      note: sent.note ?? null,
      producedByRunId: sent.producedByRunId,
    })
    await tx
      .updateTable('artifacts')
      .set({
        current_version: version,
        approval: 'pending',
        approved_at: null,
        updated_at: house.now().toISOString(),
      })
      .where('id', '=', id)
      .execute()

    const isEdit = makingStage !== stageNumber
    await saveProject(tx, house, project, isEdit ? afterEdit(project, stageNumber) : project)
    return artifactFor(tx, caller, id)
  })
}

const etagOf = (artifact: Artifact) => `"${artifact.id}:${artifact.currentVersion}"`

/** A proxy that compresses an answer makes its tag W/"…" or "…-gzip", and clients send it back like that. */
const asWeSentIt = (tag: string) => tag.replace(/^W\//, '').replace(/-\w+"$/, '"')

/**
 * The id of the content that a request brings: of what was uploaded before, or of a text in the request itself. The text is stored here, so
 * that it is on the disk before any row speaks of it.
 */
async function storedContentId(
  house: House,
  caller: Caller,
  contentType: string,
  { blobId, content }: z.infer<typeof Content>,
): Promise<string> {
  if (blobId) return blobId
  if (content == null) throw new Refusal('validation_failed', 'The content is missing.')
  const stored = await storeText(house, { workspaceId: caller.workspaceId, contentType, text: content })
  return stored.id
}

interface VersionToAdd {
  artifactId: string
  version: number
  contentId: string
  note: string | null
  producedByRunId: string | null | undefined
}

/** Answers the number of the stage whose run has made the version, or null when it was made by hand. */
async function addVersion(
  tx: Tx,
  house: House,
  caller: Caller,
  projectId: string,
  { artifactId, version, contentId, note, producedByRunId }: VersionToAdd,
): Promise<number | null> {
  const run = producedByRunId ? await runFor(tx, caller, producedByRunId) : null
  if (run && run.project_id !== projectId) {
    throw new Refusal('validation_failed', 'This run belongs to another project.')
  }
  const content = await takeOverContent(tx, caller.workspaceId, contentId)
  await tx
    .insertInto('artifact_versions')
    .values({
      artifact_id: artifactId,
      version,
      note: note ?? (run ? `Run #${run.number}` : null),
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

/** The text of a version. Null when it isn't one, as with an image. */
async function textOf(house: House, version: Row<'artifact_versions'>): Promise<string | null> {
  const stream = await readContent(house, version.content_id)
  const bytes = Buffer.from(await new Response(stream).arrayBuffer())
  return isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : null
}
