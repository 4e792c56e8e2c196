/** The models that agents run on: which provider takes OpenCode's turns, and how both of them are set up. */
import { Plug, RefreshCw, Sparkles } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { ModelProvider } from '../../../common/connections'
import { integrationPath, mergeIntegrations, notifyIntegrationsChanged } from '../../integrations/catalog'
import { useMcpTool } from '../../integrations/controllers/mcp-tool'
import { PlovinModelField, usePlovinModels } from '../../integrations/setup/mcp/plovin-models'
import { ProviderChoice } from '../../integrations/setup/mcp/provider-choice'
import { ask, useApi } from '../../ui/data'
import { OS } from '../../ui/format'
import { Button, InlineAlert, reveal, SettingsSection, SkeletonBar, SkeletonBlock } from '../../ui/kit'
import { SettingsActions, SettingsPage } from '../page'
import styles from './models.module.css'
import { OllamaPanel } from './ollama-panel'
import { opencodeSummary } from './opencode-summary'
import { ProviderHeader } from './provider-header'
import { SummaryBanner } from './summary-banner'

export function ModelsSettingsScreen() {
  const navigate = useNavigate()
  const platform = usePlovinModels()
  const workspace = useApi('integrations.list', () => window.plovin!.integrations.list())
  const rows = mergeIntegrations(workspace.data ?? [])
  const statusOf = (provider: ModelProvider) => rows.find(({ toolId }) => toolId === provider)!.status

  function reload() {
    workspace.reload()
    platform.reload()
  }
  function refresh() {
    reload()
    notifyIntegrationsChanged()
  }
  const ollama = useMcpTool('ollama', true, refresh)
  const access = ollama.status?.ollama ?? null
  // How the last test went says nothing of what is found now.
  const detect = () => ollama.forget()
  // What the workspace knows of Ollama names its server and its model.
  async function configure(input: unknown) {
    const saved = await ollama.configure(input)
    if (saved && statusOf('ollama') !== 'disconnected') void ollama.test()
    return saved
  }
  async function modelChanged() {
    if (statusOf('plovin_platform') !== 'disconnected') {
      await ask(() => window.plovin!.integrations.testConnection('plovin_platform'))
    }
    refresh()
  }

  return (
    <SettingsPage
      title="AI models"
      subtitle={`The models agents run on from ${OS.thisDevice}. Stages use Claude Code while it’s connected in Integrations; OpenCode runs them otherwise, and LLM steps fall back to the Plovin Platform.`}
    >
      <SettingsActions>
        <Button
          icon={RefreshCw}
          disabled={platform.loading || platform.refreshing || ollama.checking}
          onClick={() => {
            reload()
            void detect()
          }}
        >
          Check again
        </Button>
        <Button icon={Plug} onClick={() => navigate(integrationPath())}>
          Integrations
        </Button>
      </SettingsActions>
      {platform.loading ? (
        <Placeholder label="Loading what OpenCode runs on" />
      ) : (
        <SummaryBanner summary={opencodeSummary(platform.data, access, OS.thisDevice)} />
      )}
      <div>
        <SettingsSection
          title="OpenCode provider"
          description="Which provider OpenCode runs on first, and whether the other one takes the turns the first can’t."
        >
          {access ? (
            <div className={styles.stack}>
              <ProviderChoice
                layout="row"
                access={access}
                disabled={ollama.busy !== null}
                onSave={configure}
              />
              {!access.saved && (
                <p className={styles.hint}>
                  Set up Ollama below to run OpenCode on it, or to have it stand in for the Plovin Platform.
                </p>
              )}
            </div>
          ) : (
            <Placeholder label="Loading the providers" />
          )}
        </SettingsSection>
        <SettingsSection
          title="Plovin Platform"
          description="Your Plovin account’s catalog, with your credits. LLM steps (images, speech, Claude Code without its own plan) always use it."
        >
          <div className={styles.card}>
            <ProviderHeader
              provider="plovin_platform"
              icon={Sparkles}
              status={statusOf('plovin_platform')}
              detail={platformDetail(platform)}
            />
            <PlovinModelField state={platform} onSaved={modelChanged} />
          </div>
        </SettingsSection>
        <SettingsSection
          title="Ollama"
          description={`Open models from ${OS.thisDevice}, or a server you choose — no Plovin credits. OpenCode needs a model that calls tools.`}
        >
          <div className={styles.stack}>
            {ollama.status && access ? (
              <OllamaPanel
                app={ollama.status.app}
                access={access}
                status={statusOf('ollama')}
                tool={{ ...ollama, configure, detect }}
              />
            ) : ollama.checking ? (
              <Placeholder label="Checking Ollama" />
            ) : (
              <InlineAlert tone="warning">Couldn’t check Ollama on {OS.thisDevice}.</InlineAlert>
            )}
            {ollama.error && (
              <InlineAlert ref={reveal} tone="danger">
                {ollama.error}
              </InlineAlert>
            )}
            {ollama.notice && (
              <InlineAlert tone={ollama.notice.ok ? 'success' : 'warning'}>{ollama.notice.text}</InlineAlert>
            )}
          </div>
        </SettingsSection>
      </div>
    </SettingsPage>
  )
}

function platformDetail({ data }: ReturnType<typeof usePlovinModels>) {
  if (!data) return null
  return data.refusal?.message ?? data.error ?? (data.effective && 'Gateway answering')
}

const Placeholder = ({ label }: { label: string }) => (
  <SkeletonBlock label={label} className={styles.placeholder}>
    <SkeletonBar onRaised className={styles.shortBar} />
    <SkeletonBar onRaised />
  </SkeletonBlock>
)
