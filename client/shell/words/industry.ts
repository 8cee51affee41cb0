/** The device's industry, and the system's own mark there. The words of industries load behind the sign-in card. */
import { device } from '../storage/device'

/** A choice reloads the page. */
export const INDUSTRY = device.get('ly_industry') ?? 'general'

/** Where a company has no logo: the printers' 印, or else the first character of the system's name. */
export const MARK = INDUSTRY === 'print' ? '印' : '岚'
