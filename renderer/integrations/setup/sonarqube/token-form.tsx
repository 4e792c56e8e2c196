/** The form for a SonarQube instance and a user’s token for it. */
import { useState } from 'react'
import type { SonarFacts, SonarPlatform } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { RadioCard, TextEntry } from '../../../ui/kit'
import { ExternalLink, Note, SetupForm, type SetupFormProps, sameAddress, withoutScheme } from '../pieces'
import styles from './sonarqube.module.css'

/**
 * The server platform has no entry, since its host is the user's own. tokenPage relies on that gap
 * to tell it from the cloud platforms.
 */
const CLOUD_HOST: Partial<Record<SonarPlatform, string>> = {
  cloud: 'sonarcloud.io',
  cloud_us: 'sonarqube.us',
}

const PLATFORMS: { id: SonarPlatform; label: string; description: string }[] = [
  {
    id: 'cloud',
    label: 'SonarQube Cloud',
    description: `${CLOUD_HOST.cloud} · MCP server hosted by SonarQube`,
  },
  {
    id: 'cloud_us',
    label: 'SonarQube Cloud (US)',
    description: `${CLOUD_HOST.cloud_us} · MCP server hosted by SonarQube`,
  },
  {
    id: 'server',
    label: 'SonarQube Server',
    description: 'Your instance · Server 2025.1+ or Community Build 25.1+',
  },
]

interface TokenFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  saved: SonarFacts | null
  /** Only the token is replaced. The instance stays the same, and isn't asked for. */
  rotating: boolean
  /** Puts the focus in the token's field: the user has opened the form to paste one. */
  focused: boolean
}

/**
 * The fields take their first values from `saved` once, when the form mounts; a later change of
 * `saved` doesn't overwrite what was typed. The props not named here pass through to SetupForm,
 * which receives the finished input.
 */
export function TokenForm({ saved, rotating, focused, ...form }: TokenFormProps) {
  const [platform, setPlatform] = useState<SonarPlatform>(saved?.platform ?? 'cloud')
  // A cloud address isn't carried into the server field, which would otherwise show it once the
  // user switches to a server.
  const [url, setUrl] = useState(saved?.platform === 'server' ? saved.url : '')
  const [organization, setOrganization] = useState(saved?.organization ?? '')
  const [token, setToken] = useState('')

  const isOnServer = platform === 'server'
  // A blank token is acceptable only for the instance it was saved for: the same platform and, on
  // a server, the same address. When rotating, a new token is the whole point, so nothing is kept.
  const keepsToken = !rotating && saved?.platform === platform && (!isOnServer || sameAddress(saved.url, url))
  // Holds a string or a boolean and is used only for its truthiness. On a server the URL is
  // required; the organization key never is.
  const isComplete = (!isOnServer || url.trim()) && (token.trim() || keepsToken)
  // Empty parts are left out instead of being sent as empty strings. A server with the token '
  // squ_1 ' gives platform, url and token 'squ_1'; with a blank token the key is missing, which
  // stands for keeping the saved one. An organization typed before switching to a server is
  // dropped.
  const input = {
    platform,
    ...(isOnServer && { url: url.trim() }),
    ...(!isOnServer && organization.trim() && { organization: organization.trim() }),
    ...(token.trim() && { token: token.trim() }),
  }
  const createTokenPage = tokenPage(platform, url.trim())

  function tokenPlaceholder() {
    if (keepsToken) return 'Blank keeps the current token'
    return isOnServer ? 'squ_…' : 'Paste a user token'
  }

  // Null input marks the form as incomplete and keeps its button disabled. While rotating, the
  // platform and address fields are hidden, but their state still fills the input.
  return (
    <SetupForm {...form} input={isComplete ? input : null} label={rotating ? 'Replace token' : undefined}>
      {rotating ? (
        <p className={styles.rotating}>
          Paste a new user token for <code>{saved ? withoutScheme(saved.url) : 'SonarQube'}</code>. Plovin
          checks it before replacing the current one.
        </p>
      ) : (
        <>
          <fieldset aria-label="SonarQube platform" className={styles.platforms}>
            {PLATFORMS.map(({ id, label, description }) => (
              <RadioCard
                key={id}
                name="sonarqube-platform"
                title={label}
                description={description}
                checked={platform === id}
                onChange={() => setPlatform(id)}
              />
            ))}
          </fieldset>
          {isOnServer ? (
            <TextEntry
              label="Server URL"
              placeholder="https://sonarqube.example.com"
              value={url}
              onChange={setUrl}
            />
          ) : (
            <TextEntry
              label="Organization key"
              placeholder="Detected from the token"
              value={organization}
              onChange={setOrganization}
            />
          )}
        </>
      )}
      <TextEntry
        label="User token"
        hint={
          createTokenPage && (
            <ExternalLink marked href={createTokenPage}>
              Create a token
            </ExternalLink>
          )
        }
        type="password"
        autoFocus={focused}
        placeholder={tokenPlaceholder()}
        value={token}
        onChange={setToken}
      />
      <Note>
        Use a <em>user</em> token (My Account › Security), not a project analysis token. It stays encrypted{' '}
        {OS.inKeychain} and only ever goes to SonarQube.
      </Note>
    </SetupForm>
  )
}

/** The page where the user creates a token. Null while the server's address isn't a whole one. */
function tokenPage(platform: SonarPlatform, url: string): string | null {
  // Undefined for a server, which leads on to the check of the typed address.
  const host = CLOUD_HOST[platform]
  if (host) return `https://${host}/account/security`
  const isAddress = /^https?:\/\/\S+$/i.test(url)
  return isAddress ? `${url.replace(/\/+$/, '')}/account/security` : null
}
