/** The top of a provider's card: its name and state, and a button to its whole setup under Integrations. */
import { ExternalLink } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { ModelProvider } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import type { IntegrationStatus } from '../../../main/integrations/records'
import { integrationPath, STATUS_META } from '../../integrations/catalog'
import { Button, Icon, type KitIcon, StatusDot } from '../../ui/kit'
import styles from './models.module.css'

interface ProviderHeaderProps {
  provider: ModelProvider
  icon: KitIcon
  status: IntegrationStatus
  /**
   * Null, undefined and an empty string all leave the line out, so a caller can pass what it has
   * before its data arrives.
   */
  detail: string | null | undefined
}

/**
 * Holds no state of its own: the caller decides the status and the detail, and the button only
 * navigates to the provider's page under Integrations.
 */
export function ProviderHeader({ provider, icon, status, detail }: ProviderHeaderProps) {
  const navigate = useNavigate()
  const { tone, label } = STATUS_META[status]
  // Used in the heading and in the button's accessible name. Both cards have a button that reads
  // 'Manage', and the name tells them apart for a screen reader.
  const name = TOOL_NAMES[provider]
  return (
    <header className={styles.provider}>
      <span className={styles.tile}>
        <Icon icon={icon} size={16} />
      </span>
      <div className={styles.words}>
        <div className={styles.head}>
          <h3 className={styles.name}>{name}</h3>
          <StatusDot tone={tone}>{label}</StatusDot>
        </div>
        {detail && <p className={styles.detail}>{detail}</p>}
      </div>
      <Button
        variant="ghost"
        size="sm"
        icon={ExternalLink}
        aria-label={`Manage ${name}`}
        onClick={() => navigate(integrationPath(provider))}
      >
        Manage
      </Button>
    </header>
  )
}
