// The code hosts that repositories can come from, and what signing in to the supported one needs.

import { config } from '../../core/config'
import { GITHUB_HOST } from '../checkout-types'
import { githubClientId } from './oauth-app'

export type ProviderId = (typeof PROVIDERS)[number]['id']

export const PROVIDERS = [
  { id: 'github', label: 'GitHub', supported: true },
  { id: 'gitlab', label: 'GitLab', supported: false },
  { id: 'bitbucket', label: 'Bitbucket', supported: false },
] as const

export interface RemoteProvider {
  /** Its MCP server. */
  readonly url: string
  /** Of the user's OAuth app; null: none is known. */
  readonly clientId: string | null
  readonly scope: string
}

export const REMOTE: { readonly [Id in ProviderId]?: RemoteProvider } = {
  github: {
    get url() {
      return config().githubMcpUrl
    },
    get clientId() {
      return githubClientId()
    },
    // The settings list the organizations, and with offline access tokens expire and can be renewed.
    scope: 'repo read:user read:org offline_access',
  },
}

/** Where the user reviews on GitHub what this application may do. */
export function manageUrl(): string {
  const clientId = githubClientId()
  const page = clientId ? `connections/applications/${clientId}` : 'applications'
  return `https://${GITHUB_HOST}/settings/${page}`
}
