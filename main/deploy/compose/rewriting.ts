// What is found out about a compose file while its services are rewritten for a host, one after the other: above all, which
// files of the repository they read there.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { HostCompose, HostTarget } from './host-records'
import type { ComposeModel } from './model'
import { realPathInside } from './repository-files'

export interface Rewriting extends Pick<HostCompose, 'uploads' | 'reads' | 'notes'> {
  model: ComposeModel
  /** The folder with the commit's files. */
  repo: string
  target: HostTarget
  /** Keys of the named volumes that are mounted: by the routed service, and by the others. */
  usedVolumes: { web: Set<string>; stack: Set<string> }
}

export const isInRepository = ({ repo }: Pick<Rewriting, 'repo'>, path: string): boolean =>
  existsSync(join(repo, path))

/** What a link in the repository leads to: the link alone would lead nowhere on the host. */
const behindLink = (repo: string, path: string): string => realPathInside(repo, join(repo, path)) ?? path

/** Has the file or folder sent to the host, below `folder`. Answers its path there. An empty `path` is the whole repository. */
export function upload({ repo, uploads }: Rewriting, folder: string, path: string): string {
  const sentPath = behindLink(repo, path)
  const copies = `${folder}/repo`
  uploads.set(copies, (uploads.get(copies) ?? new Set()).add(sentPath))
  return sentPath ? `${copies}/${sentPath}` : copies
}

/** Notes that one of the other services reads the file: it has to be restarted when that has changed. */
export function noteRead({ repo, reads }: Rewriting, service: string, path: string): void {
  reads.set(service, (reads.get(service) ?? new Set()).add(behindLink(repo, path)))
}

/** The routed service has files of its own version, and the others share theirs. Answers the path on the host. */
export function uploadFor(rewriting: Rewriting, service: string, path: string): string {
  const { service: routed, paths } = rewriting.target
  if (service === routed) return upload(rewriting, paths.version, path)
  noteRead(rewriting, service, path)
  return upload(rewriting, paths.shared, path)
}
