"""Takes a film apart into its shots, with nothing but Python itself and ffmpeg."""
