/** The stages that new projects go through. */
import { LayoutTemplate } from 'lucide-react'
import { ComingScreen } from '../../ui/app/coming-screen'

export const TemplatesScreen = () => (
  <ComingScreen name="Templates" icon={LayoutTemplate} purpose="The stages that new projects go through." />
)
