/** Asks for the variables that the agent needs and may not see. */
import { Check, KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { DeployChatMessage } from '../../../../main/stages/test-deploy/records'
import { Button, Icon } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import { useTypedVariables } from '../typed-variables'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'

interface VariablesProps {
  handle: LoadedStage08
  variables: NonNullable<DeployChatMessage['variables']>
}

export function Variables({ handle, variables }: VariablesProps) {
  const { canDeploy } = useStageAccess()
  /** Variables that are set, and get another value. */
  const [editing, setEditing] = useState<readonly string[]>([])
  const asked = variables.filter(({ name, set }) => !set || editing.includes(name)).map(({ name }) => name)
  const { error, save, input, saveButton } = useTypedVariables(handle, asked, () => setEditing([]))
  if (!variables.length) return null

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
          {asked.includes(name) && input(name, 'Value (saved to the setup only)', !canDeploy)}
        </div>
      ))}
      {asked.length > 0 && (
        <div className={styles.save}>
          {saveButton}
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
