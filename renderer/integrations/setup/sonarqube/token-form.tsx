/** Which SonarQube, and a user’s token for it. */
import { useState } from 'react'
import type { SonarFacts, SonarPlatform } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { RadioCard, TextEntry } from '../../../ui/kit'
import { ExternalLink, Note, SetupForm, type SetupFormProps, sameAddress, withoutScheme } from '../pieces'
import styles from './sonarqube.module.css'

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
  /** Everything else stays as it is. */
  rotating: boolean
  /** The user has come here to type. */
  focused: boolean
}

export function TokenForm({ saved, rotating, focused, ...form }: TokenFormProps) {
  const [platform, setPlatform] = useState<SonarPlatform>(saved?.platform ?? 'cloud')
  const [url, setUrl] = useState(saved?.platform === 'server' ? saved.url : '')
  const [organization, setOrganization] = useState(saved?.organization ?? '')
  const [token, setToken] = useState('')

  const onServer = platform === 'server'
  const keepsToken = !rotating && saved?.platform === platform && (!onServer || sameAddress(saved.url, url))
  const complete = (!onServer || url.trim()) && (token.trim() || keepsToken)
  const input = {
    platform,
    ...(onServer ? { url: url.trim() } : organization.trim() && { organization: organization.trim() }),
    ...(token.trim() && { token: token.trim() }),
  }
  const page = tokenPage(platform, url.trim())
  return (
    <SetupForm {...form} input={complete ? input : null} label={rotating ? 'Replace token' : undefined}>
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
          {onServer ? (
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
          page && (
            <ExternalLink marked href={page}>
              Create a token
            </ExternalLink>
          )
        }
        type="password"
        autoFocus={focused}
        placeholder={keepsToken ? 'Blank keeps the current token' : onServer ? 'squ_…' : 'Paste a user token'}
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

function tokenPage(platform: SonarPlatform, url: string): string | null {
  const host = CLOUD_HOST[platform]
  const address = host ? `https://${host}` : /^https?:\/\/\S+$/i.test(url) && url.replace(/\/+$/, '')
  return address ? `${address}/account/security` : null
}
