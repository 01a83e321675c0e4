import styles from './LoadingSpinner.module.css';

interface SpinnerProps {
  readonly size?: number;
  readonly color?: string;
  /** For screen readers. Pass an empty text if there is a visible one beside it. */
  readonly label?: string;
}

const dots = Array.from({ length: 12 }, (_, index) => (index * Math.PI) / 6);

export function LoadingSpinner({ size = 24, color = 'var(--accent)', label = '正在加载' }: SpinnerProps) {
  return (
    <svg
      className={styles.spinner}
      viewBox="-12 -12 24 24"
      width={size}
      height={size}
      fill={color}
      role="img"
      aria-label={label}
      aria-hidden={label === ''}
    >
      {dots.map((angle, index) => (
        <circle
          key={angle}
          cx={9.6 * Math.sin(angle)}
          cy={-9.6 * Math.cos(angle)}
          r={1.9}
          opacity={0.15 + (0.85 * index) / (dots.length - 1)}
        />
      ))}
    </svg>
  );
}
