/** Runs before each file: its tests begin on a device that has stored nothing. */
localStorage.clear()
sessionStorage.clear()
