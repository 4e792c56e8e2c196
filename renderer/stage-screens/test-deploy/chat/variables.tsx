/** Asks for the variables that the agent needs and may not see. Nothing of them is kept here. */
import { Check, KeyRound } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { DeployChatMessage } from '../../../../main/stages/test-deploy/records'
import { Button, Icon, Input } from '../../../ui/kit'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'

export interface VariablesProps {
  s: LoadedStage08
  variables: NonNullable<DeployChatMessage['variables']>
}

export function Variables({ s, variables }: VariablesProps) {
  const { canDeploy } = useStageAccess()
  const [values, setValues] = useState<Record<string, string>>({})
  /** They are set, and get another value. */
  const [editing, setEditing] = useState<readonly string[]>([])
  const [error, setError] = useState<string | null>(null)
  const open = variables.filter(({ name, set }) => !set || editing.includes(name))
  const typed = Object.fromEntries(open.flatMap(({ name }) => (values[name] ? [[name, values[name]]] : [])))
  if (!variables.length) return null

  async function save(event: FormEvent) {
    event.preventDefault()
    setError(null)
    const refusal = await s.agentSetVariables(typed)
    if (refusal) return setError(refusal.message)
    setValues({})
    setEditing([])
  }

  return (
    <form aria-label="Variables it needs" className={styles.box} onSubmit={save}>
      <h4 className={styles.boxTitle}>
        <Icon icon={KeyRound} size={13} />
        Variables it needs
      </h4>
      {variables.map(({ name, why, set }) => (
        <div key={name} className={styles.variable}>
          <p className={styles.name}>
            <code>{name}</code>
            {set && !editing.includes(name) && (
              <Button
                variant="link"
                icon={Check}
                aria-label={`${name}: set · change`}
                disabled={!canDeploy}
                className={styles.set}
                onClick={() => setEditing([...editing, name])}
              >
                set · change
              </Button>
            )}
          </p>
          {why && <p className={styles.hint}>{why}</p>}
          {(!set || editing.includes(name)) && (
            <Input
              aria-label={name}
              type="password"
              disabled={!canDeploy}
              mono
              autoComplete="off"
              spellCheck={false}
              placeholder="Value (saved to the setup only)"
              value={values[name] ?? ''}
              onChange={event => setValues({ ...values, [name]: event.target.value })}
            />
          )}
        </div>
      ))}
      {open.length > 0 && (
        <div className={styles.save}>
          <StageActionsGuard allow="canDeploy">
            <Button type="submit" size="sm" disabled={s.held || !Object.keys(typed).length}>
              Save to setup
            </Button>
          </StageActionsGuard>
          {error && (
            <span role="alert" className={styles.error}>
              {error}
            </span>
          )}
        </div>
      )}
    </form>
  )
}
