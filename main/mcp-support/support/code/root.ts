// Finds the folder that support may read for a project. Some folders are refused whatever the user has allowed, as the home folder.

import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { posix, resolve, sep, win32 } from 'node:path'
import { shell } from '../../../core/shell'
import { type SupportArgs, type SupportCall, SupportToolError } from '../tool'
import { checkAborted, projectIdOf } from '../tools/arguments'
import { checkoutOf } from './checkouts'

interface CheckoutRoot {
  projectId: string
  /** The absolute path, with all links followed. */
  root: string
  /** The path as the user knows it, with "~" for the home folder. */
  display: string
}

/** The checkout of the project that the call names. */
export async function rootOf(args: SupportArgs, call: SupportCall): Promise<CheckoutRoot> {
  const root = await resolveRoot(projectIdOf(args), call)
  checkAborted(call.signal)
  return root
}

async function resolveRoot(
  projectId: string,
  { isProjectAllowed, allowedProjects }: Pick<SupportCall, 'isProjectAllowed' | 'allowedProjects'>,
): Promise<CheckoutRoot> {
  if (!isProjectAllowed(projectId)) {
    throw new SupportToolError(
      'permission_off',
      'The person hasn’t allowed reading this project’s files. Ask them to allow it in Settings › Support.',
    )
  }
  const checkout = await checkoutOf(projectId)
  if (!checkout) throw new SupportToolError('not_found', 'This project has no checkout on this computer.')
  const allowed = allowedProjects().find(project => project.projectId === projectId)
  if (allowed?.root !== checkout.display) {
    throw new SupportToolError(
      'permission_off',
      'The project is in another folder now than the one that the person allowed. Ask them to allow it again in Settings › Support.',
    )
  }
  const root = await realpath(checkout.path).catch(() => {
    throw new SupportToolError('not_found', 'The project’s checkout folder isn’t there any more.')
  })
  await assertSafeRoot(root)
  return { projectId, root, display: checkout.display }
}

export async function assertSafeRoot(
  root: string,
  { home = homedir(), userData = shell().app.path('userData') } = {},
): Promise<void> {
  const refuse = (what: string) =>
    new SupportToolError('blocked_path', `The checkout ${what}: it isn’t shared.`)
  const path = resolve(root)
  if ([resolve(path, '..'), posix.parse(path).root, win32.parse(path).root].includes(path)) {
    throw refuse('is the root of the disk')
  }
  if (isWithin(path, await real(home))) throw refuse('is the home folder (or holds it)')
  const data = await real(userData)
  if (isWithin(path, data) || isWithin(data, path)) throw refuse('holds the app’s own data folder')
}

/** Whether a path is the folder itself or lies in it. Both paths must have their links followed. */
export const isWithin = (parent: string, child: string): boolean =>
  child === parent || child.startsWith(parent.endsWith(sep) ? parent : parent + sep)

/** The path with all links followed. One that doesn't exist stays as it is. */
export const real = (path: string): Promise<string> => realpath(path).catch(() => resolve(path))
