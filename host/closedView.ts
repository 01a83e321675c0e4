import styles from './closedView.module.css';

/** A page can't close its own window, so it shows a message instead. */
export function showClosedView(): void {
  const view = document.createElement('main');
  view.className = styles.closed!;
  const text = document.createElement('p');
  text.textContent = 'Zenvo 已关闭';
  const button = document.createElement('button');
  button.textContent = '重新打开';
  button.addEventListener('click', () => location.reload());
  view.append(text, button);
  document.body.replaceChildren(view);
  button.focus();
}
