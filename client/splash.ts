/** Hands over to the application page, which takes this page's place in the history. */
document.getElementById('tip')!.textContent = '正在启动…'
// Whoever is signed in goes on with the subsystems, and everybody else needs only the sign-in card.
if (localStorage.getItem('ly_token'))
  for (const link of document.querySelectorAll<HTMLLinkElement>('link.session')) link.rel = 'prefetch'
setTimeout(() => location.replace(`local.html${location.search}`), 60)
