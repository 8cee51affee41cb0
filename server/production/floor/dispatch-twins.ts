/** What a planner reads who hands out the same work as a colleague just before. */
export const twinMessage = ({ no, by }: { no: string; by: string }) =>
  `刚有人派过同样的工作：${no}（派工人 ${by}）`
