/** Help from the people who make Plovin. */
import { LifeBuoy } from 'lucide-react'
import { ComingPage } from '../../ui/app/coming-screen'

export const SupportSettingsScreen = () => (
  <ComingPage name="Support" icon={LifeBuoy} purpose="Help from the people who make Plovin." />
)
