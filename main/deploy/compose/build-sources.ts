// What the images of a compose file are built from. It has to lie in the repository, whatever the variables say that its
// paths are made of: everything else would end up in an image.

import { join, relative, resolve, sep } from 'node:path'
import type { Env } from '../../core/platform'
import { StepError } from '../steps/errors'
import type { BuildDefinition, ComposeModel, FileDefinition } from './model'
import { committed } from './repository-files'

const ELSEWHERE = /^(?:[\w+-]+:\/\/|git@|github\.com\/|service:|target:)/

interface BuildSources {
  /** By their services, to stand over what the compose file says. */
  builds: Record<string, BuildDefinition>
  secrets: Record<string, FileDefinition>
}

/** `model` has the values of the variables in it; `base` is the folder of the compose file in the repository. */
export function buildSources(
  { services, secrets = {} }: ComposeModel,
  repo: string,
  base: string,
): BuildSources {
  const sources: BuildSources = { builds: {}, secrets: {} }
  for (const [name, { build }] of Object.entries(services)) {
    if (!build) continue
    const place = (path: string): string => {
      if (ELSEWHERE.test(path)) return path
      const inside = committed(repo, path)
      if (inside === null) {
        throw new StepError(`${name} builds from ${path}, which isn’t in the repository.`, [
          'Only what is committed can be built: point the compose file to a place inside the repository.',
        ])
      }
      return relative(join(repo, base), join(repo, inside)).replaceAll(sep, '/') || '.'
    }
    const { context = repo, dockerfile, additional_contexts: others = {}, secrets: used = [] } = build
    const folder = place(context)
    if (dockerfile && !ELSEWHERE.test(context)) place(resolve(context, dockerfile))
    const contexts = Array.isArray(others)
      ? others.map(entry => [entry.slice(0, entry.indexOf('=')), entry.slice(entry.indexOf('=') + 1)])
      : Object.entries(others)
    sources.builds[name] = {
      context: folder,
      ...(dockerfile && { dockerfile }),
      ...(contexts.length && {
        additional_contexts: Object.fromEntries(contexts.map(([key = '', path = '']) => [key, place(path)])),
      }),
    }
    for (const entry of used) {
      const key = typeof entry === 'string' ? entry : entry.source
      const file = secrets[key]?.file
      if (file) sources.secrets[key] = { file: place(file) }
    }
  }
  return sources
}

/** What Docker, its login helpers and the way to its engine need. */
const OF_DOCKER =
  /^(?:PATH|HOME|USER|LOGNAME|LANG|TMPDIR|TEMP|TMP|DISPLAY|SSH_AUTH_SOCK|AWS_PROFILE|AWS_REGION|CLOUDSDK_CONFIG|PASSWORD_STORE_DIR|GNUPGHOME|SYSTEMROOT|USERPROFILE|PATHEXT|COMSPEC|WINDIR|(?:DOCKER|BUILDX|BUILDKIT|XDG|DBUS|PROGRAM|APPDATA|LOCALAPPDATA)\w*|\w+_PROXY)$/i

/** For a build on this computer, which may ask for any of the user's own variables and for their keys. */
export const buildEnv = (env: Env, { services }: ComposeModel): Env =>
  Object.fromEntries(
    Object.entries(env).filter(
      ([name]) =>
        OF_DOCKER.test(name) &&
        (name !== 'SSH_AUTH_SOCK' || !Object.values(services).some(({ build }) => build?.ssh)),
    ),
  )
