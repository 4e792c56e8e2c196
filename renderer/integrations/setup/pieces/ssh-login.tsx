/** How to log in to a machine over ssh: the same for a server and for the host of an environment. */
import { OS } from '../../../ui/format'
import { Field, Input, SegmentedControl } from '../../../ui/kit'
import styles from './setup-form.module.css'

export interface SshLogin {
  host: string
  port: string
  user: string
  auth: 'key' | 'agent'
  keyPath: string
  /** Empty: the one that is kept, if there is one. */
  passphrase: string
}

export const NO_LOGIN: SshLogin = {
  host: '',
  port: '',
  user: '',
  auth: 'key',
  keyPath: '',
  passphrase: '',
}

export interface SshLoginFieldsProps {
  login: SshLogin
  onChange: (login: SshLogin) => void
  /** Those that were found in the user's home folder. */
  keys: readonly string[]
  agentRuns: boolean
  hasPassphrase?: boolean
}

export function SshLoginFields({ login, onChange, keys, agentRuns, hasPassphrase }: SshLoginFieldsProps) {
  const text = (name: Exclude<keyof SshLogin, 'auth'>) => ({
    mono: true,
    spellCheck: false,
    value: login[name],
    onChange: (event: { target: { value: string } }) => onChange({ ...login, [name]: event.target.value }),
  })
  return (
    <>
      <div className={styles.login}>
        <Field label="Host">
          <Input {...text('host')} placeholder="203.0.113.10" />
        </Field>
        <Field label="Port">
          <Input {...text('port')} inputMode="numeric" placeholder="22" />
        </Field>
      </div>
      <Field label="User">
        <Input {...text('user')} placeholder="deploy" />
      </Field>
      <SegmentedControl
        label="Log in with"
        value={login.auth}
        onChange={auth => onChange({ ...login, auth })}
        options={[
          { value: 'key', label: 'Key file' },
          { value: 'agent', label: 'SSH agent' },
        ]}
      />
      {login.auth === 'key' ? (
        <>
          <Field label="Private key">
            <Input {...text('keyPath')} list="ssh-keys" placeholder="~/.ssh/id_ed25519" />
          </Field>
          <datalist id="ssh-keys">
            {keys.map(key => (
              <option key={key} value={key} />
            ))}
          </datalist>
          <Field label="Passphrase">
            <Input
              {...text('passphrase')}
              type="password"
              autoComplete="off"
              placeholder={hasPassphrase ? 'Kept as it is' : 'None'}
            />
          </Field>
        </>
      ) : (
        !agentRuns && <p>No SSH agent is running on {OS.thisDevice}.</p>
      )}
    </>
  )
}
