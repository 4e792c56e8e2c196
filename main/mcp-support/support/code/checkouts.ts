// Finds the projects that have a folder on this computer. The user can share these with support.

import { settingsFile } from '../../../core/settings-file'
import { findCheckout } from '../../../git'

interface LocalCheckout {
  projectId: string
  path: string
  /** The folder as the user knows it, with "~" for the home folder. */
  root: string
}

export async function localCheckouts(): Promise<LocalCheckout[]> {
  const ids = Object.keys(settingsFile<Record<string, string>>('checkouts.json').read())
  const checkouts = await Promise.all(
    ids.map(async projectId => ({ projectId, checkout: await checkoutOf(projectId) })),
  )
  return checkouts.flatMap(({ projectId, checkout }) =>
    checkout ? { projectId, path: checkout.path, root: checkout.display } : [],
  )
}

/** The folder of a project on this computer. Null when it has none, or when that can't be looked up. */
export const checkoutOf = async (projectId: string) => {
  try {
    return await findCheckout(projectId)
  } catch {
    return null
  }
}
