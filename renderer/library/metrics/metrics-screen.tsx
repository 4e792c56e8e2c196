/** What the project’s agents did, and what it cost. */
import { ChartColumn } from 'lucide-react'
import { ComingScreen } from '../../ui/app/coming-screen'

export const MetricsScreen = () => (
  <ComingScreen
    name="Diviz Uzaduza"
    icon={ChartColumn}
    purpose="What the project’s agents did, and what it cost."
  />
)
