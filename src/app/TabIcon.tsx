import styles from './TabIcon.module.css';

const drawings = {
  home: {
    shape:
      'M7 20.5 20.2 8.3A2.6 2.6 0 0 1 23.8 8.3L37 20.5V32A4.5 4.5 0 0 1 32.5 36.5H11.5A4.5 4.5 0 0 1 7 32Z',
    face: 'M17 28.5Q22 32.5 27 28.5',
  },
  studio: {
    shape:
      'M22 7C13 7 6.5 13.5 6.5 22S13 37 21 37C24 37 25.5 35 25 32.5 24.3 29 26.5 27 29.5 27H33C36 27 37.5 24.5 37.5 21.5 37.5 13 31 7 22 7Z',
    face: 'M14.5 24.5h.01M17 16.5h.01M25.5 14.5h.01',
  },
  message: {
    shape:
      'M12 8.5H32A5.5 5.5 0 0 1 37.5 14V26A5.5 5.5 0 0 1 32 31.5H21L13.5 37.2V31.5H12A5.5 5.5 0 0 1 6.5 26V14A5.5 5.5 0 0 1 12 8.5Z',
    face: 'M16.5 18.5V20.5M27.5 18.5V20.5',
  },
  mine: {
    shape:
      'M22.5 24C17.5 24 14.5 21 14.5 17 14.5 12 21.5 11.5 23.5 6 28 9.5 30.5 13 30.5 17 30.5 21 27.5 24 22.5 24ZM7.5 37C9 31.5 14.5 28.5 22 28.5S35 31.5 36.5 37Z',
    face: 'M19.5 17.5Q22.5 20 25.5 17.5',
  },
};

/** Inline, because each image file delays the first screen by two milliseconds. */
export function TabIcon({ name, isSelected }: { name: keyof typeof drawings; isSelected: boolean }) {
  const { shape, face } = drawings[name];
  return (
    <svg className={styles.icon} viewBox="0 0 44 44" data-selected={isSelected || undefined}>
      <path d={shape} />
      {(isSelected || name !== 'mine') && <path d={face} />}
    </svg>
  );
}

export function PublishIcon() {
  return (
    <svg viewBox="0 0 70 70">
      <path d="M35 22V48M22 35H48" stroke="currentColor" strokeWidth="5.5" strokeLinecap="round" />
    </svg>
  );
}
