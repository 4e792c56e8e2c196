/** Asks the user for variables that the deployment needs. The agent has named them, but never sees their values. */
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

/**
 * Shows a field for each variable without a value, and for those with one that the user chose to
 * change. Whether a variable is set comes from the message, so a field for a missing one goes when
 * a new view reports it as set, not when something is typed.
 */
export function Variables({ handle, variables }: VariablesProps) {
  const { canDeploy } = useStageAccess()
  /** Names of variables that have a value already, and are about to get another one. */
  const [changing, setChanging] = useState<readonly string[]>([])
  // With A missing and B set, only A has a field; pressing “set · change” on B gives both one.
  // This list decides which fields are drawn and whether the save button is there.
  const namesWithField = variables
    .filter(({ name, set }) => !set || changing.includes(name))
    .map(({ name }) => name)
  // The callback empties `changing`, so that replaced variables go back to “set · change” instead
  // of keeping an open field.
  const { error, save, fieldFor, saveButton } = useTypedVariables(handle, namesWithField, () =>
    setChanging([]),
  )
  // Replies without variables come here with an empty list. The return has to follow the hooks,
  // which React needs in the same order on every render.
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
            {set && !changing.includes(name) && (
              <Button
                variant="link"
                icon={Check}
                aria-label={`${name}: set · change`}
                disabled={!canDeploy}
                className={styles.set}
                onClick={() => setChanging([...changing, name])}
              >
                set · change
              </Button>
            )}
          </p>
          {why && <p className={styles.hint}>{why}</p>}
          {namesWithField.includes(name) &&
            fieldFor(name, { placeholder: 'Value (saved to the setup only)', disabled: !canDeploy })}
        </div>
      ))}
      {namesWithField.length > 0 && (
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
