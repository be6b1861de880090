// The browser draws the controls of a film or a sound only as wide as it is seen at first, and keeps them so when more of it comes into
// sight. Another width for a moment makes it look again.

export function keepPlayerWhole(player: HTMLMediaElement | null): (() => void) | undefined {
  if (!player) return undefined;
  let isWhole = false;
  const observer = new IntersectionObserver(
    ([entry]) => {
      const wasWhole = isWhole;
      isWhole = entry!.intersectionRatio > 0.99;
      if (wasWhole || !isWhole) return;
      player.style.width = 'calc(100% - 1px)';
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          player.style.width = '';
        }),
      );
    },
    { threshold: [0, 0.99] },
  );
  observer.observe(player);
  return () => observer.disconnect();
}
