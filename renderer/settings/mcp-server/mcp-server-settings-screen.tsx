/** How other programs work with your projects. */
import { Cable } from 'lucide-react'
import { ComingPage } from '../../ui/app/coming-screen'

export const McpServerSettingsScreen = () => (
  <ComingPage name="MCP server" icon={Cable} purpose="How other programs work with your projects." />
)
