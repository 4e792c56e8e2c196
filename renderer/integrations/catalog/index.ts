/** The tools that the pipeline can call, as every screen names, orders and draws them. */
export { notifyIntegrationsChanged, useIntegrationsChanged } from './changes'
export { orderRows } from './groups'
export { useOpenIntegrations, useWayBack } from './open'
export {
  areDeployments,
  groupRows,
  type IntegrationGroup,
  type IntegrationRow,
  isOverLimit,
  mergeIntegrations,
  shortAgo,
} from './rows'
export { ToolBrandIcon, ToolIcon, toolIconComponent } from './tool-icon'
export { catalogTool, LOCAL_CLI, MCP_TOOL, TOOL_CATALOG, type ToolSetup } from './tools'
export {
  CONNECTION_LABEL,
  integrationPath,
  isNeeded,
  STATUS_META,
  stagesCell,
  stagesProse,
  toolCount,
  unusedTool,
  withoutTool,
} from './wording'
