"""Agents of the user's that live on this computer beside the core, each in a coding CLI of its own."""

__version__ = "0.12.17"
