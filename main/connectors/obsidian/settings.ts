// What is saved of the user's vault: the plugin's key, the certificate that the plugin must have, and the folder that documents
// are copied to.

import type { ExportSettings } from '../../../common/connections'
import { remember } from '../../core/process'
import { clearSealed, readSealed } from '../../integrations'
import { ServiceError } from '../common/web'
import type { Trust } from './trust'

export interface ObsidianSettings {
  /** Where the plugin answered when the key was saved. */
  url: string
  key: string
  /** The certificate of the plugin's own authority, as PEM. Null: the key was saved for the address with http. */
  ca: string | null
  export: ExportSettings
}

export const TOOL_ID = 'obsidian'
export const NO_EXPORT: ExportSettings = { enabled: false, folder: 'Plovin' }

const MAX_FOLDER = 200

/** Null: the user hasn't set it up. */
export async function readSettings(): Promise<ObsidianSettings | null> {
  const saved = ((await readSealed(TOOL_ID, 'key')) ?? {}) as Partial<ObsidianSettings>
  const { url, key, ca = null, export: exports = NO_EXPORT } = saved
  if (!url || !key) return null
  remember('Obsidian API key', key)
  return { url, key, ca, export: exports }
}

export const forgetSettings = (): void => clearSealed(TOOL_ID, 'key')

/** What a request with the key has to check. Over https, the key is never sent to a server whose certificate wasn't checked. */
export function trustOf({ url, ca }: Pick<ObsidianSettings, 'url' | 'ca'>): Trust {
  if (ca) return { ca }
  if (url.startsWith('http:')) return 'unverified'
  throw new ServiceError('Save the key again: Plovin has no certificate to check Obsidian with.')
}

/** Characters that no name may have, in Obsidian or on one of the systems that it syncs to. */
const FORBIDDEN = ['*', '"', '<', '>', ':', '|', '?', '#', '^', '[', ']']
const IN_FORBIDDEN = `[${FORBIDDEN.map(sign => `\\${sign}`).join('')}]`
const CONTROL = String.raw`[\u0000-\u001f\u007f]`

/** Checks what the panel has sent about copying documents to the vault. Throws a `ServiceError` for whatever won't do. */
export function exportFrom(input: unknown): ExportSettings {
  if (!input || typeof input !== 'object') throw new ServiceError('Choose whether to export the documents.')
  const { enabled, folder: typed } = input as { enabled?: unknown; folder?: unknown }
  const parts = String(typed ?? '')
    .replaceAll('\\', '/')
    .split('/')
    .map(part => part.trim())
    .filter(Boolean)
  const folder = parts.join('/')
  if (!folder && enabled !== true) return NO_EXPORT
  if (!folder) throw new ServiceError('Enter the vault folder the documents go to.')
  if (folder.length > MAX_FOLDER) throw new ServiceError('Use a shorter folder path.')
  if (parts.some(part => part.startsWith('.'))) {
    throw new ServiceError('Use a folder inside the vault: no “..” and no hidden folders.')
  }
  if (new RegExp(`${IN_FORBIDDEN}|${CONTROL}`).test(folder)) {
    const signs = `${FORBIDDEN.slice(0, -1).join(' ')} or ${FORBIDDEN.at(-1)}`
    throw new ServiceError(`Folder names can’t contain ${signs}.`)
  }
  return { enabled: enabled === true, folder }
}

const MAX_PROJECT = 120

/** The name of a project's folder, below the one for all projects. */
export function projectFolder(project: string): string {
  const name = project
    .replace(new RegExp(CONTROL, 'g'), '')
    .replace(new RegExp(`${IN_FORBIDDEN}|[\\\\/]`, 'g'), ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^\.+/, '')
    .slice(0, MAX_PROJECT)
    .trim()
  return name || 'Project'
}
