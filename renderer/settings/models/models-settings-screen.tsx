/** The model that agents work with. */
import { Cpu } from 'lucide-react'
import { ComingPage } from '../../ui/app/coming-screen'

export const ModelsSettingsScreen = () => (
  <ComingPage name="AI models" icon={Cpu} purpose="The model that agents work with." />
)
