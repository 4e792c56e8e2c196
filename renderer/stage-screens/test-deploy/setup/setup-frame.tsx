/** What the setup’s dialogs have in common: the services that are needed, the form, and how it is saved. */
import { type ReactNode, useState } from 'react'
import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import { useOpenIntegrations } from '../../../integrations/catalog'
import { useKeepsSecrets } from '../../../ui/data'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Button } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { Ready, ReadyList, type ReadyProps } from '../../common/deploy/ready'
import type { LoadedStage08 } from '../use-stage08'
import styles from './setup.module.css'

export const EXAMPLE_ADDRESS = 'shop-test.example.com'

export interface SetupDialogProps {
  handle: LoadedStage08
  onClose: () => void
}

export interface Service extends Omit<ReadyProps, 'action'> {
  /** Where a missing one is set up. */
  toolId?: string
}

/** What nobody has typed follows what is found out about the project, and what an agent or another window has saved meanwhile. */
export function useEdits<Form extends object>(known: Form) {
  const [edited, setEdited] = useState<Partial<Form>>({})
  return {
    form: { ...known, ...edited },
    edit: (change: Partial<Form>) => setEdited({ ...edited, ...change }),
    unsaved: Object.keys(edited).length > 0,
  }
}

interface SetupFrameProps extends SetupDialogProps {
  subtitle: string
  services: readonly Service[]
  /** What is saved. Null while something is missing. */
  input: SetupInput | null
  /** Something was changed by hand. */
  unsaved: boolean
  children: ReactNode
}

export function SetupFrame({
  handle,
  onClose,
  subtitle,
  services,
  input,
  unsaved,
  children,
}: SetupFrameProps) {
  const openIntegrations = useOpenIntegrations()
  const keeps = useKeepsSecrets()
  return (
    <ActionDialog
      title="Test environment"
      subtitle={subtitle}
      width={600}
      labels={['Save', 'Saving…']}
      disabled={!input || !keeps}
      unsaved={unsaved}
      run={async () => (input ? handle.saveSetup(input) : null)}
      onClose={onClose}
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
