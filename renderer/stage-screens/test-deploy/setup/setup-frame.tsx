/** The frame of the setup’s dialogs: it lists the services that the environment needs, and saves what the form has. */
import { type ReactNode, useState } from 'react'
import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import { useOpenIntegrations } from '../../../integrations/catalog'
import { useKeepsSecrets } from '../../../ui/data'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Button } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { Ready, ReadyList, type ReadyProps } from '../../common/deploy/ready'
import type { LoadedStage08 } from '../use-stage08'
import { forgetSetup, leaveSetup, leftSetup } from './left-setup'
import styles from './setup.module.css'

export const EXAMPLE_ADDRESS = 'shop-test.example.com'

export interface SetupDialogProps {
  handle: LoadedStage08
  onClose: () => void
}

/** A service that the environment needs, as the test host or Cloudflare, and whether it is connected. */
export interface Service extends Omit<ReadyProps, 'action'> {
  /** Its page under Integrations, which a link opens while the service is missing. */
  toolId?: string
}

/**
 * A form that only remembers the fields that the user has changed. The others keep following `current`, as when an agent or another
 * window saves the setup while the dialog is open.
 */
export function useEdits<Form extends object>(projectId: string, current: Form) {
  const [edits, setEdits] = useState<Partial<Form>>(() => leftSetup(projectId) ?? {})
  return {
    form: { ...current, ...edits },
    edit: (change: Partial<Form>) => setEdits({ ...edits, ...change }),
    edits,
  }
}

interface SetupFrameProps extends SetupDialogProps {
  subtitle: string
  services: readonly Service[]
  /** What “Save” saves. Null while a required field is empty. */
  input: SetupInput | null
  /** What the user has changed. They are asked before the dialog closes without saving it. */
  edits: object
  children: ReactNode
}

export function SetupFrame({ handle, onClose, subtitle, services, input, edits, children }: SetupFrameProps) {
  const { projectId } = handle.state
  const openIntegrations = useOpenIntegrations()
  const canKeepSecrets = useKeepsSecrets()
  return (
    <ActionDialog
      title="Test environment"
      subtitle={subtitle}
      width={600}
      labels={['Save', 'Saving…']}
      disabled={!input || !canKeepSecrets}
      unsaved={Object.keys(edits).length > 0}
      run={async () => (input ? handle.saveSetup(input) : null)}
      onClose={() => {
        forgetSetup(projectId)
        onClose()
      }}
    >
      <div className={styles.form}>
        <KeychainNeeded />
        <ReadyList>
          {services.map(({ toolId, ...service }) => (
            <Ready
              key={service.title}
              {...service}
              action={
                toolId &&
                !service.ok && (
                  <Button
                    variant="link"
                    onClick={() => {
                      leaveSetup(projectId, edits)
                      onClose()
                      openIntegrations(toolId)
                    }}
                  >
                    Open Integrations
                  </Button>
                )
              }
            />
          ))}
        </ReadyList>
        {children}
      </div>
    </ActionDialog>
  )
}
