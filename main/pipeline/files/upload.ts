// Lets people upload a file of their own as the next version of an artifact.

import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { LONGEST } from '../../../common/limits'
import { whyNoUpload } from '../../../common/whose-turn'
import { pickedFiles } from '../../core/picked-files'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { callOnce, getProject, mayHaveArrived, path, uploadBlob } from '../../session'
import type { Artifact } from '../../session/records'
import type { ShellWindow } from '../../shell/types'
import { reloadStage, stageWork } from '../stage-drivers'
import { getArtifact } from './download'
import { safeName } from './names'

const MAX_UPLOAD = 20 * 1024 * 1024
const MAX_INLINE = 512 * 1024

/** A file that the user has picked. The screen gets a token in place of the path, so it can upload no other file. */
export interface ArtifactUploadPick {
  token: string
  name: string
  sizeBytes: number
}

export interface VersionUpload {
  /** The token of `ArtifactUploadPick`. */
  file: string
  note?: string | null
  /** The version that the user has seen and means to replace. */
  replaces?: number | null
}

type Content = { content: string } | { blobId: string }

interface Pick {
  path: string
  name: string
  /** An upload of the file that got no answer. It may have arrived all the same: then the newest version is this file. */
  unanswered?: { uploadKey: string; content: Content } | undefined
}

const picks = pickedFiles<Pick>()

/** Null: the user has closed the dialog. */
export async function pickFile(over: ShellWindow): Promise<Result<ArtifactUploadPick | null>> {
  const question = { title: 'Upload a new version', button: 'Choose' }
  const [picked] = await shell().dialogs.openFiles(question, over)
  if (!picked) return ok(null)
  const file = await stat(picked).catch(() => null)
  if (!file?.isFile()) return fail('invalid_file', 'Pick a file.')
  if (!file.size) return fail('invalid_file', 'The file is empty.')
  if (file.size > MAX_UPLOAD) return fail('payload_too_large', 'Files up to 20 MB can be uploaded.')
  const name = basename(picked)
  return ok({ token: picks.keep({ path: picked, name }), name, sizeBytes: file.size })
}

export async function uploadVersion(id: string, input: VersionUpload): Promise<Result<Artifact>> {
  const pick = picks.find(input?.file)
  if (!pick) return fail('invalid_file', 'Choose the file again.')
  const artifact = await getArtifact(id)
  if (!artifact.ok) return artifact
  const { fileName, stageNumber, currentVersion, approval } = artifact.data
  if (approval === 'superseded') {
    return fail('invalid_state', `The stage has made a new ${fileName} meanwhile. Open this dialog again.`)
  }
  const extension = extensionOf(fileName)
  if (extensionOf(pick.name) !== extension) {
    const rightFile = extension ? `a ${extension} file` : 'a file of the same type'
    return fail('invalid_file', `Pick ${rightFile}: ${fileName} keeps its name and type.`)
  }

  const project = await getProject(artifact.data.projectId)
  if (!project.ok) return project
  const stage = project.data.stages.find(({ number }) => number === stageNumber)
  // The service may not know yet of work that has begun on this computer.
  const isBusyHere = stageWork().some(isWorkOf(project.data.id, stageNumber))
  const refusal = stage && whyNoUpload(isBusyHere ? { number: stageNumber, status: 'running' } : stage)
  if (refusal) return fail('busy', refusal)

  let bytes: Buffer
  try {
    bytes = await readFile(pick.path)
  } catch (error) {
    return fail('invalid_file', `Couldn’t read ${pick.name}: ${(error as Error).message}`)
  }
  const replaces = Number.isInteger(input.replaces) ? Number(input.replaces) : currentVersion
  const digest = createHash('sha256').update(bytes).digest('hex')
  const uploadKey = `${id} ${replaces} ${digest}`
  const unanswered = pick.unanswered?.uploadKey === uploadKey ? pick.unanswered : null
  // The service checks this again when it stores the file. Here, nobody has to wait for the upload first.
  if (replaces !== currentVersion && !unanswered) {
    const message = `Somebody saved v${currentVersion} of ${fileName} meanwhile. Look at it before you replace it.`
    return fail('conflict', message, { currentVersion })
  }

  const content = unanswered ? ok(unanswered.content) : await storeContent(artifact.data, bytes)
  if (!content.ok) return content
  const note = String(input.note ?? '')
    .trim()
    .slice(0, LONGEST.attachmentNote)
  const version = { producedByRunId: null, note: note || 'Uploaded by hand', replaces, ...content.data }
  const updated = await callOnce<Artifact>('POST', path`/artifacts/${id}/versions`, version)
  if (!updated.ok) {
    pick.unanswered = mayHaveArrived(updated.error) ? { uploadKey, content: content.data } : undefined
    return updated
  }
  picks.drop(input.file)
  if (stage) await reloadStage(stage.kind, project.data.id)
  return updated
}

const extensionOf = (fileName: string) => extname(safeName(fileName, '')).toLowerCase()

const isWorkOf = (projectId: string, stage: number) => (work: { projectId: string; stage: number }) =>
  work.projectId === projectId && work.stage === stage

/** Short texts are sent with the version itself. Everything else is uploaded before it. */
async function storeContent({ fileName, contentType }: Artifact, bytes: Buffer): Promise<Result<Content>> {
  const isText = contentType.startsWith('text/') || contentType === 'image/svg+xml'
  if (isText && bytes.length <= MAX_INLINE && isUtf8(bytes)) return ok({ content: bytes.toString() })
  const blob = await uploadBlob(fileName, contentType, bytes)
  return blob.ok ? ok({ blobId: blob.data }) : blob
}
