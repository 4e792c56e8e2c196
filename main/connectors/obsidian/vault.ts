// What the pipeline does with the user's vault: agents read in it, and stages copy their documents to a folder there.

import type { ExportSettings } from '../../../common/connections'
import { codeOf } from '../../../common/node/trust'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import { messageOf } from '../common/status'
import { inspect, problemOf, vaultName } from './connector'
import { ADDRESSES, type PluginAddresses } from './plugin'
import { withVault } from './session'
import { projectFolder, readSettings, trustOf } from './settings'
import type { Trust } from './trust'

export interface Vault {
  mcpUrl: string
  key: string
  trust: Trust
  /** The names of the MCP server's tools. */
  tools: readonly string[]
  /** Null: several vaults are open, or the name isn't known. */
  name: string | null
  export: ExportSettings
}

/** The vault for an agent's turn. The message of a failure has no full stop, since it goes on in a sentence of the caller's. */
export async function reachVault(addresses: PluginAddresses = ADDRESSES): Promise<Result<Vault>> {
  const settings = await readSettings()
  if (!settings) return fail('not_set_up', `no API key is saved on ${OS.thisDevice}`)
  const status = await inspect(addresses)
  const problem = problemOf(status)
  if (problem) return fail('not_available', problem.replace(/\.$/, ''))
  return ok({
    mcpUrl: status.serverUrl,
    key: settings.key,
    trust: trustOf(settings),
    tools: status.tools.map(({ name }) => name),
    name: vaultName(status.obsidian),
    export: settings.export,
  })
}

/**
 * Copies documents to the project's folder in the vault. `written` has the paths there, also of those that were copied before an
 * error. Null: there are no documents, or the user doesn't want copies.
 */
export async function exportDocuments(
  project: string,
  documents: readonly { file: string; content: string }[],
): Promise<{ written: string[]; error: string | null } | null> {
  const settings = await readSettings()
  if (!settings?.export.enabled || !documents.length) return null
  const folder = `${settings.export.folder}/${projectFolder(project)}`
  const written: string[] = []
  try {
    const error = await withVault(settings, async call => {
      for (const { file, content } of documents) {
        const path = `${folder}/${file}`
        const { failed } = await call('vault_write', { path, content })
        if (failed) return `Couldn’t write ${path}: ${failed}`
        written.push(path)
      }
      return null
    })
    return { written, error }
  } catch (error) {
    const isClosed = codeOf(error) === 'ECONNREFUSED'
    const reason = isClosed ? 'Obsidian isn’t open with the vault that runs the plugin' : messageOf(error)
    return { written, error: reason }
  }
}
