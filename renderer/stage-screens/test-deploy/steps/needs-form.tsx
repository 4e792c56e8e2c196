/** Asks for the variables that the product’s example file names and nobody has set. Nothing of them is kept here. */
import { KeyRound } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { VariableNeed } from '../../../../main/stages/test-deploy/records'
import { Button, Icon, InlineAlert, Input } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import type { LoadedStage08 } from '../use-stage08'
import styles from './preflight.module.css'

const MOST = 12

export interface NeedsFormProps {
  s: LoadedStage08
  needs: readonly VariableNeed[]
}

export function NeedsForm({ s, needs }: NeedsFormProps) {
  const [values, setValues] = useState<Record<string, string>>({})
  const [error, setError] = useState<string | null>(null)
  const [saved, setSaved] = useState(false)
  const known = s.state.config?.envKeys ?? []
  const open = needs.filter(({ name }) => !known.includes(name))
  const typed = Object.fromEntries(Object.entries(values).filter(([, value]) => value))
  if (!open.length) return null

  async function save(event: FormEvent) {
    event.preventDefault()
    setError(null)
    const refusal = await s.agentSetVariables(typed)
    if (refusal) return setError(refusal.message)
    setValues({})
    setSaved(true)
  }

  return (
    <form className={styles.needs} onSubmit={save}>
      <h4 className={styles.needsTitle}>
        <Icon icon={KeyRound} size={13} />
        Variables only you can set — leave empty the ones the app doesn’t need
      </h4>
      {open.slice(0, MOST).map(({ name, example }) => (
        <div key={name} className={styles.need}>
          <code title={example === null ? undefined : `.env.example: ${example}`}>{name}</code>
          <Input
            aria-label={name}
            type="password"
            mono
            autoComplete="off"
            spellCheck={false}
            placeholder="Value (saved encrypted to the setup)"
            value={values[name] ?? ''}
            onChange={event => setValues({ ...values, [name]: event.target.value })}
          />
        </div>
      ))}
      {open.length > MOST && (
        <p className={styles.more}>
          {open.length - MOST} more: add them under “Variables” in the environment setup.
        </p>
      )}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div className={styles.save}>
        <StageActionsGuard allow="canDeploy">
          <Button type="submit" size="sm" disabled={s.held || !Object.keys(typed).length}>
            Save to setup
          </Button>
        </StageActionsGuard>
        {saved && (
          <span role="status" className={styles.saved}>
            Saved: the next deployment (or retry from step 3) uses them.
          </span>
        )}
      </div>
    </form>
  )
}
