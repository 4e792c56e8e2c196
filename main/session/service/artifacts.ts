// What the stages have made, version by version.

import { exact } from '../../core/process'
import { ok, type Result } from '../../core/result'
import type { Artifact, ArtifactVersion } from '../records'
import { call, idempotent, path } from './client'
import { getArtifactContentTagged, getBytes } from './transfers'

/** A text, or a file that was uploaded before. */
type Content = { content: string } | { blobId: string }

export const getArtifacts = (projectId: string) =>
  call<Artifact[]>('GET', path`/projects/${projectId}/artifacts`)

export const createArtifact = (
  projectId: string,
  body: {
    stageNumber: number
    fileName: string
    contentType: string
    producedByRunId: string | null
  } & Content,
) =>
  call<Artifact>(
    'POST',
    path`/projects/${projectId}/artifacts`,
    // The stages find it again by its name, so that must not be redacted.
    { ...body, fileName: exact(body.fileName) },
    idempotent(),
  )

/**
 * `ifMatch`: the tag of the content that the new version was made from. With it, a version that somebody else has made
 * meanwhile isn't replaced. `key`: what `idempotent` has given, for a version that may be sent again.
 */
export const createArtifactVersion = (
  id: string,
  body: {
    /** Null: a person has made it. */
    producedByRunId: string | null
    note?: string | null
  } & Content,
  { ifMatch, key = idempotent() }: { ifMatch?: string | null; key?: Record<string, string> } = {},
) =>
  call<Artifact>('POST', path`/artifacts/${id}/versions`, body, {
    ...key,
    ...(ifMatch && { 'if-match': ifMatch }),
  })

export async function getArtifactContent(id: string): Promise<Result<string>> {
  const read = await getArtifactContentTagged(id)
  return read.ok ? ok(read.data.content) : read
}

export const getArtifactBytes = (id: string) => getBytes(path`/artifacts/${id}/content`)

export const getArtifactDiff = (id: string, from: number, to: number) =>
  call<{ patch: string }>('GET', path`/artifacts/${id}/diff?from=${from}&to=${to}`)

export const getArtifactVersions = (id: string) =>
  call<ArtifactVersion[]>('GET', path`/artifacts/${id}/versions`)
