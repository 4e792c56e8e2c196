/** The repositories of a provider; or what has to happen before they can be listed. */
import { Clock } from 'lucide-react'
import type { CodeHostState } from '../../../main/integrations/answers'
import { useApi } from '../../ui/data'
import { InlineAlert, Loading } from '../../ui/kit'
import { ConnectPanel } from './connect-panel'
import styles from './import.module.css'
import { NotListed } from './not-listed'
import { RepositoryPicker, type RepositoryPickerProps } from './repository-picker'

export function useProviders() {
  return useApi('mcp.listProviders', () => window.plovin!.mcp.listProviders())
}

interface ProviderRepositoriesProps extends RepositoryPickerProps {
  /**
   * Loaded by the parent and passed in, so the providers' state isn't tied to what is shown here.
   */
  providers: ReturnType<typeof useProviders>
}

export function ProviderRepositories({ providers, provider, ...picker }: ProviderRepositoriesProps) {
  const { data, loading, error, reload } = providers
  // Undefined until the list has loaded, and also for a provider that isn't in it.
  const state: CodeHostState | undefined = data?.find(({ id }) => id === provider)
  // An error matters only without data. If a later reload fails, the earlier answer is still used.
  if (error && !data) {
    return <NotListed error={error} onRetry={reload} />
  }
  // Has to precede the check for support, or a provider would be called "coming soon" while its
  // state is still loading.
  if (loading) return <Loading className={styles.quiet}>Checking connection…</Loading>
  if (!state?.supported) {
    return (
      <InlineAlert tone="info" icon={Clock}>
        Support for {state?.label ?? provider} is coming soon.
      </InlineAlert>
    )
  }
  if (state.status !== 'connected') {
    // The key gives each provider a fresh panel, so a code or error never carries over. Once
    // connected, `reload` fetches the new status, which leads to the picker below.
    return <ConnectPanel key={provider} provider={provider} label={state.label} onConnected={reload} />
  }
  return <RepositoryPicker key={provider} provider={provider} {...picker} />
}
