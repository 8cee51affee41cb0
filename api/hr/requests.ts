declare module '../lists' {
  interface Lists {
    leaves: Leave
    overtime: Overtime
    transfers: Transfer
    assess: Assessment
    abnormal: Anomaly
  }
}

/** A record about one person. */
export interface Personal {
  /** The person's user id; 0 for an employee without an account. */
  user: number
  name: string
}

/** What somebody asks for, and a supervisor decides. */
interface Request extends Personal {
  no: string
  reason: string
  st: '待审批' | '已通过' | '已驳回' | '已撤回'
}

export interface Leave extends Request {
  dept: string
  type: '事假' | '病假' | '年假' | '调休'
  from: string
  to: string
  days: number
}

export interface Overtime extends Request {
  dept: string
  date: string
  hours: number
}

/** A move from one post to another. */
export interface Transfer extends Request {
  from: string
  to: string
  date: string
  by: string
}

export interface Assessment extends Personal {
  id: string
  dept: string
  type: string
  item: string
  score: number
  result: string
  date: string
  by: string
  note: string
}

/** Something irregular in a day's attendance. */
export interface Anomaly extends Personal {
  id: string
  dept: string
  type: '迟到' | '缺卡' | '早退' | '请假'
  detail: string
  done: boolean
}
