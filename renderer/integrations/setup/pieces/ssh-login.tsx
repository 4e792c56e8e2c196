/** The fields for a login over ssh. Servers of the SSH tool and Docker's remote host have the same. */
import { OS } from '../../../ui/format'
import { SegmentedControl, TextEntry } from '../../../ui/kit'
import styles from './setup-form.module.css'

interface SshLogin {
  host: string
  port: string
  user: string
  auth: 'key' | 'agent'
  keyPath: string
  /** Empty: the saved passphrase stays, if there is one. */
  passphrase: string
}

/** A saved login, as the main process shows it: of the passphrase it only says whether there is one. */
export interface SavedLogin extends Omit<SshLogin, 'port' | 'keyPath' | 'passphrase'> {
  port: number
  keyPath: string | null
  passphrase: boolean
}

/** What this computer can log in with. */
interface SshAccess {
  /** Private keys in the user's home folder. */
  sshKeys: readonly string[]
  sshAgent: boolean
}

export const loginOf = (saved: SavedLogin | null, { sshKeys, sshAgent }: SshAccess): SshLogin => ({
  host: saved?.host ?? '',
  port: String(saved?.port ?? 22),
  user: saved?.user ?? '',
  auth: saved?.auth ?? (sshKeys.length || !sshAgent ? 'key' : 'agent'),
  keyPath: saved?.keyPath ?? sshKeys[0] ?? '',
  passphrase: '',
})

/** The login as the main process takes it. Null while something is missing. */
export function loginInput({ host, port, user, auth, keyPath, passphrase }: SshLogin) {
  const login = { host: host.trim(), port: Number(port || 22), user: user.trim(), auth }
  if (!login.host || !login.user) return null
  if (auth === 'agent') return login
  const key = keyPath.trim()
  return key ? { ...login, keyPath: key, ...(passphrase && { passphrase }) } : null
}

/** Whether the saved passphrase stays when none is typed: only for the very login that it was saved for. */
const keepsPassphrase = (login: SshLogin, saved: SavedLogin | null) =>
  saved?.passphrase === true &&
  saved.host === login.host.trim() &&
  String(saved.port) === login.port &&
  saved.user === login.user.trim() &&
  saved.keyPath === login.keyPath.trim()

interface SshLoginFieldsProps {
  login: SshLogin
  onChange: (login: SshLogin) => void
  saved: SavedLogin | null
  access: SshAccess
  /** Puts the focus in the field for the host. */
  focused?: boolean
}

export function SshLoginFields({ login, onChange, saved, access, focused }: SshLoginFieldsProps) {
  const { sshKeys, sshAgent } = access
  const change = (more: Partial<SshLogin>) => onChange({ ...login, ...more })
  const textField = (name: Exclude<keyof SshLogin, 'auth'>) => ({
    value: login[name],
    onChange: (value: string) => change({ [name]: value }),
  })
  return (
    <>
      <div className={styles.login}>
        <TextEntry {...textField('host')} label="Host" autoFocus={focused} placeholder="203.0.113.10" />
        <TextEntry
          label="Port"
          inputMode="numeric"
          placeholder="22"
          value={login.port}
          onChange={port => change({ port: port.replace(/\D/g, '').slice(0, 5) })}
        />
      </div>
      <TextEntry {...textField('user')} label="SSH user" placeholder="deploy" />
      <div className={styles.choice}>
        <span className={styles.label}>Authentication</span>
        <SegmentedControl
          label="SSH authentication"
          value={login.auth}
          onChange={auth => change({ auth })}
          options={[
            { value: 'key', label: 'Key file' },
            { value: 'agent', label: 'SSH agent', disabled: !sshAgent },
          ]}
        />
        {!sshAgent && <p className={styles.caption}>{NO_AGENT}</p>}
        {login.auth === 'agent' && (
          <p className={styles.caption}>Uses the keys loaded in {OS.thisDevice}’s SSH agent.</p>
        )}
      </div>
      {login.auth === 'key' && (
        <>
          <TextEntry {...textField('keyPath')} label="Private key" placeholder="~/.ssh/id_ed25519">
            {sshKeys.length > 0 && (
              <div className={styles.keys}>
                {sshKeys.map(key => (
                  <button
                    key={key}
                    type="button"
                    aria-pressed={key === login.keyPath.trim()}
                    className={styles.key}
                    onClick={() => change({ keyPath: key })}
                  >
                    {key}
                  </button>
                ))}
              </div>
            )}
          </TextEntry>
          <TextEntry
            {...textField('passphrase')}
            label="Passphrase"
            type="password"
            placeholder={
              keepsPassphrase(login, saved) ? 'Blank keeps the saved passphrase' : 'Only if the key has one'
            }
          />
        </>
      )}
    </>
  )
}

const NO_AGENT =
  OS.family === 'windows'
    ? `No SSH agent is running on ${OS.thisDevice}: start the OpenSSH Authentication Agent service, then add your key with ssh-add.`
    : `No SSH agent is running on ${OS.thisDevice}.`
