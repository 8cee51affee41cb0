/** What the cover of the application page does before that starts and takes it away. */
document.getElementById('tip')!.textContent = '正在启动…'
// Whoever is signed in goes on with the subsystems, and everybody else needs only the sign-in card.
if (localStorage.getItem('ly_token'))
  for (const link of document.querySelectorAll<HTMLLinkElement>('link.session'))
    link.rel = link.as === 'style' ? 'preload' : 'modulepreload'
