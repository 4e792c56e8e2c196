/** The two providers of models for OpenCode: their state, and what changes on this page. */
import type { ModelProvider } from '../../../common/connections'
import { mergeIntegrations, notifyIntegrationsChanged } from '../../integrations/catalog'
import { useMcpTool } from '../../integrations/controllers/mcp-tool'
import { usePlovinModels } from '../../integrations/setup/mcp/plovin-models'
import { ask, useApi } from '../../ui/data'

export type ModelSettings = ReturnType<typeof useModelSettings>

export function useModelSettings() {
  const platform = usePlovinModels()
  const integrations = useApi('integrations.list', () => window.plovin!.integrations.list())
  const rows = mergeIntegrations(integrations.data ?? [])
  const statusOf = (provider: ModelProvider) => rows.find(({ toolId }) => toolId === provider)!.status

  function reload() {
    integrations.reload()
    platform.reload()
  }
  function reloadEverywhere() {
    reload()
    notifyIntegrationsChanged()
  }
  const ollama = useMcpTool({ toolId: 'ollama', enabled: true, onChanged: reloadEverywhere })

  /** Reads Ollama's status again. `forget` also clears how the last test went, which no longer has to be true. */
  const checkOllama = () => ollama.forget()

  /** Saves a change to Ollama. If the workspace has it as connected, a test then tells the workspace of the change. */
  async function configureOllama(input: unknown) {
    const isSaved = await ollama.configure(input)
    if (isSaved && statusOf('ollama') !== 'disconnected') void ollama.test()
    return isSaved
  }

  return {
    platform,
    ollama: { ...ollama, configure: configureOllama, detect: checkOllama },
    statusOf,
    isChecking: platform.loading || platform.refreshing || ollama.checking,
    checkAgain() {
      reload()
      void checkOllama()
    },
    /** After another default model was saved. A test tells the workspace of it. */
    async onPlatformModelSaved() {
      if (statusOf('plovin_platform') !== 'disconnected') {
        await ask(() => window.plovin!.integrations.testConnection('plovin_platform'))
      }
      reloadEverywhere()
    },
  }
}
