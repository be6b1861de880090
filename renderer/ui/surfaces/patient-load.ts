const ATTEMPTS = 60;
const PAUSE_MS = 1000;

/** `isThere` tells whether the server answers: what it doesn't have then is gone for good, as after an update. */
export async function loadPatiently<Part>(
  load: () => Promise<Part>,
  isThere = isServerThere,
  pauseMs = PAUSE_MS,
): Promise<Part> {
  let wasThere = false;
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await load();
    } catch (error) {
      if (wasThere || attempt === ATTEMPTS) throw error;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      wasThere = await isThere();
    }
  }
}

/** The desktop's page comes from this disk. */
const isServerThere = async (): Promise<boolean> =>
  location.protocol === 'file:' ||
  fetch(location.href, { method: 'HEAD' }).then(
    () => true,
    () => false,
  );
