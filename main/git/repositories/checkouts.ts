// Which folder on this computer holds the clone of which project.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { tildify } from '../../core/process'
import { settingsFile } from '../../core/settings-file'
import type { Checkout } from '../checkout-types'

/** Paths by project id. */
const checkoutsFile = settingsFile<Record<string, string>>('checkouts.json')

/** Null as well when the folder is gone, or no repository anymore. */
export function findCheckout(projectId: string): Checkout | null {
  const known = checkoutsFile.read()
  const path = Object.hasOwn(known, projectId) ? known[projectId] : null
  return path && existsSync(join(path, '.git')) ? { path, display: tildify(path) } : null
}

export function rememberCheckout(projectId: string, path: string): Checkout {
  checkoutsFile.change({ [projectId]: path })
  return { path, display: tildify(path) }
}
